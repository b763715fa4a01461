/** What happens to the entity graph. */
export const GraphEventType = {
  /** For auditing inside the main part: neither the window nor outside programs hear it. */
  GRAPH_READ: "graph:graph-read",
  MERGE_RECORDED: "graph:merge-recorded",
} as const;
