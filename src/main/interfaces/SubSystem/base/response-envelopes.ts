import type { ResponseMode } from "../channel-config/subsystem-channel-config.ts";
import type { IpcError } from "./sub-system-error.ts";

export interface IpcMetadata {
  executionTime: number;
  timestamp: number;
  source: string;
  channelName: string;
  responseMode: ResponseMode;
  correlationId: string;
}

interface DirectResponseFields {
  /** The channel's name. */
  type: string;
  executionId: string;
  metadata: IpcMetadata;
  timestamp: number;
  source: string;
}

/** The answer on a direct channel. */
export type DirectResponse<Data = unknown> = DirectResponseFields &
  ({ success: true; data: Data } | { success: false; error: IpcError });

/** The immediate answer on an asynchronous channel; the outcome follows as the channel's events. */
export interface AsyncAcknowledgment {
  /** The channel's name. */
  type: string;
  accepted: boolean;
  taskId: string;
  executionId: string;
  message: string;
  metadata: IpcMetadata;
  timestamp: number;
  /** Milliseconds. */
  estimatedCompletionTime?: number;
  error?: IpcError;
  source?: string;
  /** Whatever else the handler's result holds. */
  [field: string]: unknown;
}
