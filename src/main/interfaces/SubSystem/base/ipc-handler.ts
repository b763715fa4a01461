import type {
  IpcChannelConfig,
  ResponseMode,
  SubsystemChannelConfig,
} from "../channel-config/subsystem-channel-config.ts";

export interface IpcRequestContext {
  taskId: string;
  executionId: string;
  correlationId: string;
  timestamp: number;
  channelName: string;
  windowId?: string;
  metadata: { source: string; responseMode: ResponseMode };
}

/** Gives the channel's result or throws; the subsystem makes the envelope. */
export type IpcHandler<Request = unknown> = (request: Request, context: IpcRequestContext) => unknown;

export type ChannelName<Channels extends SubsystemChannelConfig> = keyof Channels["ipcChannels"] & string;

/** What the channel's request schema lets through; `unknown` where none is declared. */
export type ChannelRequest<Channels extends SubsystemChannelConfig, Channel extends ChannelName<Channels>> =
  Channels["ipcChannels"][Channel] extends IpcChannelConfig<infer Request> ? Request : unknown;
