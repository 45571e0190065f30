/*
 * Creates, issues, reads and deletes queries for the runtime, whose query handle is the CQuery
 * object itself. The entries call FindContext on their own instead of using RunEntry, so their
 * results don't pass through ExplainFailure and no default floating-point environment is set up
 * here. A handle has to come from CreateQuery, since the other entries cast it back unchecked.
 */
#include "d3d9/device/entries/device_entries.h"
#include "d3d9/device/entries/entry_guard.h"
#include "d3d9/queries/query.h"
#include "platform/d3dddi_state.h"

namespace D3d {
namespace {

// None of the entries of queries is traced.

HRESULT CreateQuery(HANDLE device, D3DDDIARG_CREATEQUERY* arguments) {
    LH_D3DCONTEXT* context = FindContext(device);
    if (!context || !arguments)
        return E_OUTOFMEMORY;
    arguments->hQuery = CQuery::Create(*context, arguments->QueryType);
    return arguments->hQuery ? S_OK : E_OUTOFMEMORY;
}

HRESULT DestroyQuery(HANDLE device, HANDLE query) {
    if (FindContext(device))
        delete static_cast<CQuery*>(query);
    return S_OK;
}

HRESULT IssueQuery(HANDLE device, const D3DDDIARG_ISSUEQUERY* arguments) {
    using Flags = D3DDDI_ISSUEQUERYFLAGS;
    if (!FindContext(device) || !arguments || !arguments->hQuery ||
        !(arguments->Flags.Value & (Flags::Begin | Flags::End)))
        return E_OUTOFMEMORY;
    CQuery& query = *static_cast<CQuery*>(arguments->hQuery);
    // Begin wins when both flags are set; End runs only without it.
    arguments->Flags.Value& Flags::Begin ? query.Begin() : query.End();
    return S_OK;
}

HRESULT GetQueryData(HANDLE device, const D3DDDIARG_GETQUERYDATA* arguments) {
    // Comes before the argument checks: skipped queries report success at once and leave pData
    // unwritten.
    if (AreQueriesSkipped())
        return S_OK;
    if (!FindContext(device) || !arguments || !arguments->hQuery)
        return E_OUTOFMEMORY;
    // S_FALSE tells the runtime that the data is not there yet.
    return static_cast<CQuery*>(arguments->hQuery)->GetData(arguments->pData) ? S_OK : S_FALSE;
}

} // namespace

void FillQueryEntries(D3DDDI_DEVICEFUNCS& functions) {
    functions.pfnCreateQuery = CreateQuery;
    functions.pfnDestroyQuery = DestroyQuery;
    functions.pfnIssueQuery = IssueQuery;
    functions.pfnGetQueryData = GetQueryData;
}

} // namespace D3d
