import type { ZodType } from "zod";

export type ChannelPriority = "high" | "medium" | "low";
export type ResponseMode = "direct" | "async";
export type RoutingMode = "broadcast" | "point-to-point";

/** Admits requests one by one; a refused request fails with "Rate limit exceeded". */
export interface RequestRateLimit {
  tryAcquire(): boolean;
}

/**
 * A channel on which the window asks. `Request` is what its schema lets through, `Answer` what its handler gives. The schema
 * only checks: the handler gets what was sent, without any default or change that the schema would make.
 */
export interface IpcChannelConfig<Request = unknown, Answer = unknown> {
  /** "direct" answers with the result; "async" acknowledges and reports through `asyncEvents`. */
  responseMode?: ResponseMode;
  requestSchema?: ZodType<unknown, Request>;
  /** The events that report the outcome; the first one's event channel routes the completion. */
  asyncEvents?: readonly string[];
  options?: {
    /** How long the window waits for the outcome, in milliseconds. */
    timeout?: number;
    rateLimit?: RequestRateLimit;
    /** Told to the window in the acknowledgement, in milliseconds. */
    estimatedDuration?: number;
  };
  /** The type of what an asynchronous channel's handler answers. At run time, nothing checks the answers. */
  acknowledgmentSchema?: ZodType<Answer>;
  /** The same of a direct channel. */
  responseSchema?: ZodType<Answer>;
  /** Nothing reads it. */
  eventMap?: { request?: string; success?: string; error?: string };
  description?: string;
}

/** How one bus event travels. Without a renderer channel it never reaches the window. */
export interface EventChannelConfig {
  rendererChannel?: string;
  /**
   * What the window has to read again after it: the matters that its queries are named after. The event's payload names
   * the vault as `vaultId`.
   */
  makesStale?: readonly string[];
  priority?: ChannelPriority;
  routingMode?: RoutingMode;
  /** False keeps the event out of the batches in which others wait a moment. */
  batching?: boolean;
  /** Only tells readers what the event carries. */
  schema?: ZodType;
  description?: string;
}

/** Nothing reads them. */
export interface SubsystemOptions {
  enableCrossService: boolean;
  defaultBatching: boolean;
  defaultPriority: ChannelPriority;
}

/** What a subsystem offers the window. `IpcChannels` has the types of each channel's request and answer. */
export interface SubsystemChannelConfig<IpcChannels = Record<string, IpcChannelConfig>> {
  ipcChannels: IpcChannels;
  eventChannels: Record<string, EventChannelConfig>;
  subsystemOptions?: SubsystemOptions;
}
