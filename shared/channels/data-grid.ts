/** Tells the window which of the results that it keeps are stale. */
export const CACHE_INVALIDATION_EVENT = "datagrid:cache:invalidate";
