// The host and its requests as their users see them.
#include "platform/cimhost/CimHost.h"

#include "platform/cimhost/CimObjects.h"

using namespace cimhost;

CMPIrc CimHostState::plannedFailure(const std::string& function) {
    const std::lock_guard lock(mutex);
    std::map<int, CMPIrc> left;
    for (const auto& [calls, rc] : failures[function]) left[calls - 1] = rc;
    const auto now = left.extract(0);
    failures[function] = left;
    return now ? now.mapped() : CMPI_RC_OK;
}

void CimHostState::noteRefusal(const std::string& line) {
    const std::lock_guard lock(mutex);
    refusals.push_back(line);
    if (onRefusal) onRefusal(line);
}

CimHost::CimHost(ClassRepository classes) : m_state(new CimHostState) {
    m_state->classes = std::move(classes);
    m_state->broker = brokerFunctions;
    m_state->broker.hdl = m_state.get();
}

CimHost::~CimHost() = default;

const CMPIBroker* CimHost::broker() const { return &m_state->broker; }
const ClassRepository& CimHost::classes() const { return m_state->classes; }

std::vector<std::string> CimHost::refusals() const {
    const std::lock_guard lock(m_state->mutex);
    return m_state->refusals;
}

void CimHost::fail(const std::string& function, int nth, CMPIrc status) {
    const std::lock_guard lock(m_state->mutex);
    m_state->failures[function][nth] = status;
}

std::vector<CimObject> CimHost::indications() const {
    const std::lock_guard lock(m_state->mutex);
    return m_state->indications;
}

bool CimHost::waitForIndications(std::size_t count, std::chrono::milliseconds time) const {
    std::unique_lock lock(m_state->mutex);
    return m_state->delivered.wait_for(lock, time, [&] { return m_state->indications.size() >= count; });
}

void CimHost::listen(std::function<void(const CimObject&)> indication, std::function<void(const std::string&)> refusal) {
    const std::lock_guard lock(m_state->mutex);
    m_state->onIndication = std::move(indication);
    m_state->onRefusal = std::move(refusal);
}

CimRequest::CimRequest(CimHost& host, std::optional<std::string> user)
    : m_scope(new CimScope{host.m_state.get(), "its request is over"}), m_outer(current) {
    current = m_scope.get();
    CimValues entries = {{CMPIInvocationFlags, CimValue(CMPI_uint32, "0")}};
    if (user) entries.emplace_back(CMPIPrincipal, CimValue(CMPI_string, *user));
    m_context = make<CMPIContext>({std::move(entries), false, nullptr});
    m_result = make<CMPIResult>({&answer});
}

CimRequest::~CimRequest() {
    end(*m_scope);
    current = m_outer;
}

CMPIObjectPath* CimRequest::path(const CimObject& path) const { return make<CMPIObjectPath>({path}); }
CMPIInstance* CimRequest::instance(const CimObject& instance) const { return make<CMPIInstance>({instance, {}}); }
CMPIArgs* CimRequest::args(const CimValues& values) const { return make<CMPIArgs>({values, nullptr}); }
CMPIArgs* CimRequest::outArgs(const CimMethod* method) const { return make<CMPIArgs>({{}, method}); }
CMPISelectExp* CimRequest::filter(const std::string& query) const { return make<CMPISelectExp>({query}); }

CimObject CimRequest::read(const CMPIObjectPath* path) { return data(path).object; }
CimObject CimRequest::read(const CMPIInstance* instance) { return data(instance).object; }
CimValues CimRequest::read(const CMPIArgs* args) { return data(args).values; }
