/** In milliseconds, for both ends of the socket. */
export const BridgeTimeouts = {
  PING: 5000,
  SEARCH: 15_000,
  RESOURCE_READ: 10_000,
  RESOURCE_LIST: 10_000,
  HARD_CAP: 30_000,
  CONNECT: 5000,
} as const;

/**
 * A Map finds only what was entered, where a plain object would also answer to inherited names
 * such as "constructor".
 */
const BY_METHOD: ReadonlyMap<string, number> = new Map([
  ["bridge.ping", BridgeTimeouts.PING],
  ["bridge.search", BridgeTimeouts.SEARCH],
  ["bridge.resource.read", BridgeTimeouts.RESOURCE_READ],
  ["bridge.document.getBoundedSlice", BridgeTimeouts.RESOURCE_READ],
  ["bridge.resource.list", BridgeTimeouts.RESOURCE_LIST],
  ["bridge.project.list", BridgeTimeouts.RESOURCE_LIST],
  ["resources/templates/list", BridgeTimeouts.RESOURCE_LIST],
  ["tools/list", BridgeTimeouts.RESOURCE_LIST],
]);

/**
 * Names must match exactly. Any method without an entry gets the longest time, 30,000 ms, so a new
 * method that should give up sooner needs its own entry.
 */
export function getTimeoutForMethod(method: string): number {
  return BY_METHOD.get(method) ?? BridgeTimeouts.HARD_CAP;
}
