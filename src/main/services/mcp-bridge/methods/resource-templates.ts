const TEMPLATES = [
  ["kestrune://block/{id}", "Block by ID", "text/markdown", "Access a block by its primary database ID"],
  [
    "kestrune://block/uid/{uid}",
    "Block by UID",
    "text/markdown",
    "Access a block by its source UID (original identifier from imported data)",
  ],
  [
    "kestrune://block/guid/{guid}",
    "Block by GUID",
    "text/markdown",
    "Access a block by its globally unique identifier",
  ],
  ["kestrune://project/guid/{guid}", "Project", "application/json", "Access a project by its GUID"],
  ["kestrune://datastore/{id}", "Datastore", "application/json", "Access a datastore (vault) by its ID"],
  ["kestrune://datasource/{name}", "Datasource", "application/json", "Access a datasource by its name"],
  [
    "kestrune://fidelity/{vaultId}/{datastoreGuid}",
    "Fidelity Report",
    "application/json",
    "Access the fidelity analysis report for a datastore import. Returns dimensional scores, overall grade, and category breakdown.",
  ],
  [
    "kestrune://collection/{guid}",
    "Collection",
    "application/json",
    "Access a collection by its stable GUID. Returns the governed, scope-checked resolution of the collection (live member blocks, tombstones, and a redacted receipt).",
  ],
  [
    "kestrune://vault/{vaultId}/context-package/{packageId}/manifest",
    "Context Package Manifest",
    "application/json",
    "Access a finalized context package manifest when the package was delivered as an MCP resource.",
  ],
  [
    "kestrune://vault/{vaultId}/context-package/{packageId}/chunk/{chunkId}",
    "Context Package Chunk",
    "text/markdown",
    "Access a finalized context package chunk when the package was delivered as an MCP resource.",
  ],
] as const;

export const MCP_RESOURCE_TEMPLATES = TEMPLATES.map(([uriTemplate, name, mimeType, description]) => ({
  uriTemplate,
  name,
  mimeType,
  description,
}));
