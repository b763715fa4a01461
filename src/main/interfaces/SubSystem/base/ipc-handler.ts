import type { EncodedAnswer } from "../../../../../shared/encoded-answer.ts";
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

/** The answer itself, one that another thread has encoded, or an envelope of the handler's own. */
type HandlerResult<Answer> =
  Answer | EncodedAnswer | { success: true; data: Answer } | { success: false; data: null };

/** Gives the channel's result or throws; the subsystem makes the envelope. */
export type IpcHandler<Request = unknown, Answer = unknown> = (
  request: Request,
  context: IpcRequestContext,
) => HandlerResult<Answer> | Promise<HandlerResult<Answer>>;

export type ChannelName<Channels extends SubsystemChannelConfig> = keyof Channels["ipcChannels"] & string;

/** What the channel's request schema lets through; `unknown` where none is declared. */
export type ChannelRequest<Channels extends SubsystemChannelConfig, Channel extends ChannelName<Channels>> =
  Channels["ipcChannels"][Channel] extends IpcChannelConfig<infer Request> ? Request : unknown;

type AnswerOf<Config> = Config extends IpcChannelConfig<unknown, infer Answer> ? Answer : unknown;

/**
 * What the channel's response schema describes; `unknown` where none is declared. A handler of several channels has to fit
 * them all, which is what comes of inferring their answers from parameters.
 */
export type ChannelAnswer<Channels extends SubsystemChannelConfig, Channel extends ChannelName<Channels>> = {
  [Each in Channel]: (answer: AnswerOf<Channels["ipcChannels"][Each]>) => void;
}[Channel] extends (answer: infer Answer) => void
  ? Answer
  : never;
