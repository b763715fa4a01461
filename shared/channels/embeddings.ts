/** What the window asks of embeddings and of the search by meaning. */
export const EmbeddingIpcChannel = {
  GET_STATUS: "embedding:get-status",
  GET_STATS: "embedding:get-stats",
  HYBRID_SEARCH: "embedding:hybrid-search",
  PUBLISH_CLUSTER_EVENT: "embedding:publish-cluster-event",
  CHOOSE_SERVICE: "embedding:choose-service",
  /** How much of each source is embedded, and why the rest isn't. */
  GET_COVERAGE: "embedding:get-coverage",
  /** Has a service, or the model on this computer, embed a sentence. */
  TRY_MODEL: "embedding:try-model",
  /** Leaves a source out until it is taken in again. Taking it in also has it tried again after a failure. */
  INCLUDE_SOURCE: "embedding:include-source",
} as const;

export const EmbeddingEventType = {
  SERVICE_INITIALIZED: "embedding:service-initialized",
  /** The user wants another service or model, or none. */
  MODEL_CHOSEN: "embedding:model-chosen",
  /** A search goes to a service on the internet. The window hears of it under the same name. */
  SEARCH_SENT: "embedding:search-sent",
} as const;

/** What happens to searches, under the names by which it is stored. The window sends the last three. */
export const HybridSearchEventType = {
  SEARCH_CLUSTER_DETECTED: "search.cluster.detected",
  CLUSTER_EXPAND: "search.cluster.expand",
  CLUSTER_AFFORDANCE_TOGGLE: "search.cluster.affordance-toggle",
  CLUSTER_DESCENDANT_CLICK: "search.cluster.descendant-click",
} as const;
