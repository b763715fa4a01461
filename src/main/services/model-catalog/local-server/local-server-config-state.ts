import type {
  LocalServerConfigState,
  LocalServerReachability,
  LocalServerReachabilityWire,
} from "../../../../../shared/models/local-server-state.ts";
import type { LocalServerConfigStore } from "./local-server-config-store.ts";

/** What the provider manager can do about the model server on this computer. */
export interface LocalServerControl {
  getLocalServerReachability(): LocalServerReachability | undefined;
  /** Has later initialisations and refreshes keep to the switch. */
  applyLocalServerEnabled(enabled: boolean): void;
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
  const userId = deps.getActiveUserId();
  const enabled = userId ? await deps.getStore().getEnabled(userId) : true;
  return describe(enabled, deps.getProviderManager()?.getLocalServerReachability());
}

/** Takes effect at once, and is remembered for the active user. */
export async function setLocalServerConfigState(
  enabled: boolean,
  deps: LocalServerConfigDeps,
): Promise<LocalServerConfigState> {
  const userId = deps.getActiveUserId();
  if (userId) await deps.getStore().setEnabled(userId, enabled);
  const providers = deps.getProviderManager();
  if (!providers) return describe(enabled, undefined);
  const reachability = await switchServer(providers, enabled);
  deps.recomputeCatalog?.();
  return describe(enabled, reachability);
}

export function toLocalServerReachabilityWire({
  configured,
  reachable,
  modelIds,
  baseUrl,
  providerId,
  error,
}: LocalServerReachability): LocalServerReachabilityWire {
  return {
    configured,
    reachable,
    modelIds: [...modelIds],
    ...(baseUrl && { baseUrl }),
    ...(providerId && { providerId }),
    ...(error && { error }),
  };
}

async function switchServer(
  providers: LocalServerControl,
  enabled: boolean,
): Promise<LocalServerReachability | undefined> {
  providers.applyLocalServerEnabled(enabled);
  if (enabled) return providers.refreshLocalServerModels();
  providers.disableLocalServer();
  return providers.getLocalServerReachability();
}

function describe(
  enabled: boolean,
  reachability: LocalServerReachability | undefined,
): LocalServerConfigState {
  return { enabled, reachability: reachability ? toLocalServerReachabilityWire(reachability) : null };
}
