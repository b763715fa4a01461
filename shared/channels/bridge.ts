/** What the application's pages and the main part tell each other about the bridge itself. */
export const BridgeChannel = {
  /** Asked at each load of a page; the `returnValue` is what `initialFlags()` answers in it. */
  INITIAL_FLAGS: "bridge:initial-flags",
  /** Sent by the page once it listens. A reload withdraws it. */
  PAGE_READY: "bridge:page-ready",
} as const;
