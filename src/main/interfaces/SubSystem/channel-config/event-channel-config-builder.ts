import type { ZodType } from "zod";
import type { ChannelPriority, EventChannelConfig } from "./subsystem-channel-config.ts";

const DEFAULT_EVENT_CHANNEL: Readonly<EventChannelConfig> = { priority: "medium", routingMode: "broadcast" };

/** For a subsystem that finds out step by step what an event channel is like. Others write its configuration down. */
export class EventChannelConfigBuilder {
  readonly #config: EventChannelConfig = { ...DEFAULT_EVENT_CHANNEL };

  withRendererChannel(channel: string): this {
    this.#config.rendererChannel = channel;
    return this;
  }

  withSchema(schema: ZodType): this {
    this.#config.schema = schema;
    return this;
  }

  withBatching(batching: boolean): this {
    this.#config.batching = batching;
    return this;
  }

  withPriority(priority: ChannelPriority): this {
    this.#config.priority = priority;
    return this;
  }

  withDescription(description: string): this {
    this.#config.description = description;
    return this;
  }

  build(): EventChannelConfig {
    return { ...this.#config };
  }
}
