/*
 * Reports and changes two stored settings of the local model server, its switch and its address,
 * and brings the provider manager in line with them. A setter stores its value for the active
 * user, reads the other setting back, tells the manager and, where the server is on, has it looked
 * for. The catalogue is recomputed after that, so that it can take the result into account. With
 * no manager yet the value is just stored, and the reachability in the answer is null.
 */
import type {
  LocalServerConfigState,
  LocalServerReachability,
  LocalServerReachabilityWire,
} from "../../../../../shared/models/local-server-state.ts";
import { normalizeLocalServerBaseUrl } from "../../local-models/server/normalize-local-server-base-url.ts";
import type { LocalServerConfigStore } from "./local-server-config-store.ts";

/** What the provider manager can do about the model server on this computer. */
export interface LocalServerControl {
  getLocalServerReachability(): LocalServerReachability | undefined;
  /** Has later initialisations and refreshes keep to the switch. */
  applyLocalServerEnabled(enabled: boolean): void;
  /** The same for its address: undefined for the usual one. */
  applyLocalServerAddress(baseUrl: string | undefined): void;
  refreshLocalServerModels(): Promise<LocalServerReachability>;
  disableLocalServer(): void;
}

export interface LocalServerConfigDeps {
  readonly getActiveUserId: () => string | null | undefined;
  readonly getStore: () => LocalServerConfigStore;
  /** Undefined until the assistant is ready. */
  readonly getProviderManager: () => LocalServerControl | undefined;
  /** Returns at once. */
  readonly recomputeCatalog?: () => void;
}

export async function getLocalServerConfigState(
  deps: LocalServerConfigDeps,
): Promise<LocalServerConfigState> {
  const { enabled, address } = await readStored(deps);
  // Tells what was last found, without looking again.
  return describe(enabled, address, deps.getProviderManager()?.getLocalServerReachability());
}

/** Takes effect at once, and is remembered for the active user. */
export async function setLocalServerConfigState(
  enabled: boolean,
  deps: LocalServerConfigDeps,
): Promise<LocalServerConfigState> {
  const userId = deps.getActiveUserId();
  // Without an active user nothing is stored, but the manager below is still switched.
  if (userId) await deps.getStore().setEnabled(userId, enabled);
  const { address } = await readStored(deps);
  const providers = deps.getProviderManager();
  if (!providers) return describe(enabled, address, undefined);
  const reachability = await switchServer(providers, enabled);
  deps.recomputeCatalog?.();
  return describe(enabled, address, reachability);
}

/** Looks for the server there at once. Throws for an address that isn't on this computer. */
export async function setLocalServerAddress(
  text: string,
  deps: LocalServerConfigDeps,
): Promise<LocalServerConfigState> {
  // Goes first, so that a refused address is neither stored nor applied. An empty text comes out
  // as undefined, which clears the address.
  const address = normalizeLocalServerBaseUrl({ value: text, label: "The address" });
  const userId = deps.getActiveUserId();
  if (userId) await deps.getStore().setAddress(userId, address);
  const { enabled } = await readStored(deps);
  const providers = deps.getProviderManager();
  // Must come before the refresh, which is to look at the new address. It is also done while the
  // server is switched off, for when it is switched on.
  providers?.applyLocalServerAddress(address);
  if (!providers || !enabled) return describe(enabled, address, providers?.getLocalServerReachability());
  const reachability = await providers.refreshLocalServerModels();
  deps.recomputeCatalog?.();
  return describe(enabled, address, reachability);
}

export function toLocalServerReachabilityWire({
  configured,
  reachable,
  modelIds,
  cloudModelIds,
  baseUrl,
  providerId,
  error,
}: LocalServerReachability): LocalServerReachabilityWire {
  // Leaves out checkedAt and copies the lists. Optional fields without a value are absent rather
  // than undefined.
  return {
    configured,
    reachable,
    modelIds: [...modelIds],
    ...(cloudModelIds && { cloudModelIds: [...cloudModelIds] }),
    ...(baseUrl && { baseUrl }),
    ...(providerId && { providerId }),
    ...(error && { error }),
  };
}

async function readStored({ getActiveUserId, getStore }: LocalServerConfigDeps) {
  const userId = getActiveUserId();
  // Without a user the server counts as on at its usual address, and the store isn't even fetched.
  if (!userId) return { enabled: true, address: undefined };
  const store = getStore();
  return { enabled: await store.getEnabled(userId), address: await store.getAddress(userId) };
}

async function switchServer(
  providers: LocalServerControl,
  enabled: boolean,
): Promise<LocalServerReachability | undefined> {
  // The flag is set before either branch, since a refresh keeps to it. Switching off looks for
  // nothing; it reads the state that disabling left.
  providers.applyLocalServerEnabled(enabled);
  if (enabled) return providers.refreshLocalServerModels();
  providers.disableLocalServer();
  return providers.getLocalServerReachability();
}

function describe(
  enabled: boolean,
  address: string | undefined,
  reachability: LocalServerReachability | undefined,
): LocalServerConfigState {
  return {
    enabled,
    ...(address && { address }),
    reachability: reachability ? toLocalServerReachabilityWire(reachability) : null,
  };
}
