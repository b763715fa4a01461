import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";

/** A kind of bus event that is stored, and the type under which it is. */
export interface PersistableEventMapping {
  readonly channel: string;
  readonly domainType: string;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.event-store.registry");

/** Knows which bus events are stored. Everything else that happens leaves no trace. */
export class PersistableEventRegistry {
  readonly #channelToDomain = new Map<string, string>();

  get size(): number {
    return this.#channelToDomain.size;
  }

  /** What stands before a channel that is already known stays registered. */
  register(mappings: readonly PersistableEventMapping[], source?: string): void {
    for (const { channel, domainType } of mappings) {
      if (this.isRegistered(channel)) {
        const attempt = source ? ` (attempted by ${source})` : "";
        throw new Error(`PersistableEventRegistry: channel '${channel}' already registered${attempt}`);
      }
      this.#channelToDomain.set(channel, domainType);
    }
    if (!source) return;
    logger.info(`PersistableEventRegistry: registered ${mappings.length} events`, {
      source,
      channels: mappings.map(({ channel }) => channel),
    });
  }

  resolve(channel: string): string | null {
    return this.#channelToDomain.get(channel) ?? null;
  }

  isRegistered(channel: string): boolean {
    return this.#channelToDomain.has(channel);
  }
}
