/** What the window's tables and trees ask. */
export const DataGridIpcChannel = {
  QUERY: "datagrid:query",
  QUERY_TREE_CHILDREN: "datagrid:query-tree-children",
  /** Given up for `QUERY_TREE_CHILDREN`: it always fails. */
  QUERY_NAV: "datagrid:query-nav",
  FIND_TREE_SCOPE_POSITION: "datagrid:find-tree-scope-position",
  GET_DATABASES: "datagrid:get-databases",
  FTS_SEARCH: "datagrid:fts-search",
  QUERY_GROUPS: "datagrid:query-groups",
  COUNT_ENTRIES: "datagrid:count-entries",
  FIND_POSITION: "datagrid:find-position",
} as const;

/** What the window asks of a document: a block with all below it. */
export const DocumentIpcChannel = {
  GET_DOCUMENT: "document:get-document",
  GET_ROOT_DOCUMENTS: "document:get-root-documents",
  GET_BOUNDED_SLICE: "document:getBoundedSlice",
  FIND_POSITION: "document:find-position",
  EXPORT: "document:export",
} as const;

export const BlockStackIpcChannel = { GET_BLOCKS_BY_IDS: "block-stack:get-blocks-by-ids" } as const;

/** The event by which any subsystem has the window's tables read changed data again. */
export const DataGridEventType = { CACHE_INVALIDATE: "datagrid:cache:invalidate" } as const;

/** Where the window hears which of its answers are stale. */
export const DataGridRendererChannel = { INVALIDATE: "datagrid:invalidate" } as const;
