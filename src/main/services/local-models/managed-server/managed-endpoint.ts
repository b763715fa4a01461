import type { ModelCapability } from "../../../../../shared/models/model-info.ts";
import type { LocalServerSchedulerPolicy } from "../server/local-server-scheduler-policy.ts";

/** The model server that we run ourselves, ready for requests. */
export interface ManagedEndpoint {
  readonly baseUrl: string;
  readonly providerId: string;
  readonly selectedModelId: string;
  readonly apiKey?: string | undefined;
  readonly requestPolicy: LocalServerSchedulerPolicy & { readonly parallelSlots: number };
  /** In tokens, as is `maxOutput`. */
  readonly contextWindow?: number | undefined;
  readonly maxOutput?: number | undefined;
  readonly capabilities?: readonly ModelCapability[] | undefined;
  readonly runtimeId?: string | undefined;
}

export type ManagedEndpointReading =
  | { readonly ok: true; readonly endpoint: ManagedEndpoint }
  | { readonly ok: false; readonly message: string };

/** Asked whenever the providers are set up: the server may have been started anew, at another port. */
export type ManagedEndpointResolver = () => ManagedEndpointReading | Promise<ManagedEndpointReading>;
