/*
 * Gathers channel declarations in plain records under their names and hands them out as one
 * configuration. Each method changes this one builder and returns it, so calls can be chained. The
 * channel types grow only for the compiler, through the type of the returned builder.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type {
  ChannelPriority,
  EventChannelConfig,
  IpcChannelConfig,
  SubsystemChannelConfig,
  SubsystemOptions,
} from "./subsystem-channel-config.ts";

const DEFAULT_SUBSYSTEM_OPTIONS: Readonly<SubsystemOptions> = {
  enableCrossService: false,
  defaultBatching: true,
  defaultPriority: "medium",
};

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.channel-config");

/** Collects a subsystem's channels and remembers the types of each channel's request and answer. */
export class ChannelConfigBuilder<IpcChannels = Record<never, never>> {
  readonly #ipcChannels: Record<string, IpcChannelConfig> = {};
  readonly #eventChannels: Record<string, EventChannelConfig> = {};
  /**
   * A copy, so that the setters do not change the defaults that all builders start from.
   */
  readonly #subsystemOptions: SubsystemOptions = { ...DEFAULT_SUBSYSTEM_OPTIONS };

  withEventChannel(eventName: string, config: EventChannelConfig): this {
    this.#eventChannels[eventName] = config;
    return this;
  }

  withIpcChannel<Channel extends string, Request = unknown, Answer = unknown>(
    channel: Channel,
    config: IpcChannelConfig<Request, Answer>,
  ): ChannelConfigBuilder<IpcChannels & Record<Channel, IpcChannelConfig<Request, Answer>>> {
    // Checked before it is stored, so a refused channel leaves the builder as it was.
    if (config.responseMode === "async") checkAsyncChannel(channel, config);
    this.#ipcChannels[channel] = config;
    // The same object under a wider type: a caller that ignores the return value keeps the channel
    // but loses its types.
    return this as ChannelConfigBuilder<IpcChannels & Record<Channel, IpcChannelConfig<Request, Answer>>>;
  }

  withDirectResponseChannel<Channel extends string, Request = unknown, Answer = unknown>(
    channel: Channel,
    config: IpcChannelConfig<Request, Answer>,
  ): ChannelConfigBuilder<IpcChannels & Record<Channel, IpcChannelConfig<Request, Answer>>> {
    // The mode stands after the spread and so wins over a `responseMode` in the given
    // configuration.
    return this.withIpcChannel(channel, { ...config, responseMode: "direct" });
  }

  withAsyncResponseChannel<Channel extends string, Request = unknown, Answer = unknown>(
    channel: Channel,
    config: IpcChannelConfig<Request, Answer>,
  ): ChannelConfigBuilder<IpcChannels & Record<Channel, IpcChannelConfig<Request, Answer>>> {
    return this.withIpcChannel(channel, { ...config, responseMode: "async" });
  }

  withCrossServiceEnabled(enabled: boolean): this {
    this.#subsystemOptions.enableCrossService = enabled;
    return this;
  }

  withDefaultBatching(batching: boolean): this {
    this.#subsystemOptions.defaultBatching = batching;
    return this;
  }

  withDefaultPriority(priority: ChannelPriority): this {
    this.#subsystemOptions.defaultPriority = priority;
    return this;
  }

  build(): SubsystemChannelConfig<IpcChannels> {
    // Hands out the builder's own records, not copies, so a later call on the same builder shows
    // in a configuration already built.
    return {
      ipcChannels: this.#ipcChannels as IpcChannels,
      eventChannels: this.#eventChannels,
      subsystemOptions: this.#subsystemOptions,
    };
  }
}

function checkAsyncChannel(channel: string, config: IpcChannelConfig): void {
  // A missing list and an empty one are refused alike.
  if (!config.asyncEvents?.length) {
    throw new Error(`Async response mode requires asyncEvents array for channel ${channel}`);
  }
  // Only worth a warning: the channel is still accepted.
  if (!config.acknowledgmentSchema) {
    logger.warn(`Async response mode should have acknowledgmentSchema for channel ${channel}`);
  }
}
