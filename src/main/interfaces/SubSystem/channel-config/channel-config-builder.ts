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

/** Collects a subsystem's channels and remembers the type of each channel's request. */
export class ChannelConfigBuilder<Requests = Record<never, never>> {
  readonly #ipcChannels: Record<string, IpcChannelConfig> = {};
  readonly #eventChannels: Record<string, EventChannelConfig> = {};
  readonly #subsystemOptions: SubsystemOptions = { ...DEFAULT_SUBSYSTEM_OPTIONS };

  withEventChannel(eventName: string, config: EventChannelConfig): this {
    this.#eventChannels[eventName] = config;
    return this;
  }

  withIpcChannel<Channel extends string, Request = unknown>(
    channel: Channel,
    config: IpcChannelConfig<Request>,
  ): ChannelConfigBuilder<Requests & Record<Channel, Request>> {
    if (config.responseMode === "async") checkAsyncChannel(channel, config);
    this.#ipcChannels[channel] = config;
    return this as ChannelConfigBuilder<Requests & Record<Channel, Request>>;
  }

  withDirectResponseChannel<Channel extends string, Request = unknown>(
    channel: Channel,
    config: IpcChannelConfig<Request>,
  ): ChannelConfigBuilder<Requests & Record<Channel, Request>> {
    return this.withIpcChannel(channel, { ...config, responseMode: "direct" });
  }

  withAsyncResponseChannel<Channel extends string, Request = unknown>(
    channel: Channel,
    config: IpcChannelConfig<Request>,
  ): ChannelConfigBuilder<Requests & Record<Channel, Request>> {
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

  build(): SubsystemChannelConfig<Requests> {
    return {
      ipcChannels: this.#ipcChannels as SubsystemChannelConfig<Requests>["ipcChannels"],
      eventChannels: this.#eventChannels,
      subsystemOptions: this.#subsystemOptions,
    };
  }
}

function checkAsyncChannel(channel: string, config: IpcChannelConfig): void {
  if (!config.asyncEvents?.length) {
    throw new Error(`Async response mode requires asyncEvents array for channel ${channel}`);
  }
  if (!config.acknowledgmentSchema) {
    logger.warn(`Async response mode should have acknowledgmentSchema for channel ${channel}`);
  }
}
