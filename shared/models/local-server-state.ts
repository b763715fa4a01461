/** What the last probe of the model server on the user's computer has found. */
export interface LocalServerReachability {
  /** Whether a server is switched on. */
  readonly configured: boolean;
  /** Whether it has a model that can chat. */
  readonly reachable: boolean;
  /** The selected model first. */
  readonly modelIds: readonly string[];
  /** Those of them that run in Ollama's cloud, if there are any. */
  readonly cloudModelIds?: readonly string[];
  /** Milliseconds since the epoch. */
  readonly checkedAt: number;
  readonly baseUrl?: string;
  readonly providerId?: string;
  readonly error?: string;
}

export type LocalServerReachabilityWire = Omit<LocalServerReachability, "checkedAt">;

/** Where LM Studio answers unless the user has changed it. */
export const DEFAULT_LOCAL_SERVER_BASE_URL = "http://127.0.0.1:1234/v1";

export interface LocalServerConfigState {
  readonly enabled: boolean;
  /** Where the user has said that the server answers. */
  readonly address?: string;
  /** Null before the first probe. */
  readonly reachability: LocalServerReachabilityWire | null;
}
