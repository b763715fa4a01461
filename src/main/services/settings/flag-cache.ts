import {
  DEFAULT_FEATURE_FLAGS,
  type FeatureFlags,
  type InitialFlagsResponse,
  mergeWithDefaultFlags,
} from "../../../../shared/settings/feature-flags.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { SettingsStorage } from "../../database/storage/settings-storage.ts";
import { messageOf } from "../../libs/message-of.ts";

/** Answers from memory which features are on, for whoever can't wait for the database. */
export class FlagCache {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.flag-cache");
  readonly #flags = new Map<string, FeatureFlags>();
  #currentUserId: string | null = null;

  get size(): number {
    return this.#flags.size;
  }

  /** Loads a user's flags and makes that user the current one. Without storage there are the defaults. */
  async prefetch(userId: string, storage: Pick<SettingsStorage, "getUserSettings">): Promise<FeatureFlags> {
    const startedAt = performance.now();
    const elapsedMs = () => (performance.now() - startedAt).toFixed(2);
    this.#logger.debug("[FlagCache] prefetch - Entry", { userId });
    try {
      const settings = await storage.getUserSettings(userId);
      const flags = mergeWithDefaultFlags(settings?.featureFlags);
      this.#makeCurrent(userId, flags);
      this.#logger.info("[FlagCache] prefetch - Complete", { userId, flags, durationMs: elapsedMs() });
      return flags;
    } catch (error) {
      this.#logger.error("[FlagCache] prefetch - Failed", {
        userId,
        error: messageOf(error),
        durationMs: elapsedMs(),
      });
      return DEFAULT_FEATURE_FLAGS;
    }
  }

  get(userId: string): FeatureFlags | null {
    return this.#flags.get(userId) ?? null;
  }

  has(userId: string): boolean {
    return this.#flags.has(userId);
  }

  /** The flags of the current user, if no other one is named. */
  getInitialFlags(requestedUserId?: string): InitialFlagsResponse {
    const userId = requestedUserId ?? this.#currentUserId;
    if (userId === null) {
      this.#logger.debug("[FlagCache] getInitialFlags - No userId available, returning defaults");
      return { flags: DEFAULT_FEATURE_FLAGS, userId, isCached: false };
    }
    const flags = this.#flags.get(userId);
    if (!flags) {
      this.#logger.debug("[FlagCache] getInitialFlags - No cache hit, returning defaults", { userId });
      return { flags: DEFAULT_FEATURE_FLAGS, userId, isCached: false };
    }
    this.#logger.debug("[FlagCache] getInitialFlags - Returning cached flags", { userId, flags });
    return { flags, userId, isCached: true };
  }

  /** Takes over flags that have just been stored. */
  update(userId: string, stored: FeatureFlags): void {
    const flags = mergeWithDefaultFlags(stored);
    this.#makeCurrent(userId, flags);
    this.#logger.debug("[FlagCache] update - Cache updated", { userId, flags });
  }

  isEnabled(flag: string): boolean {
    const current = this.#currentUserId === null ? undefined : this.#flags.get(this.#currentUserId);
    return (current ?? DEFAULT_FEATURE_FLAGS)[flag] === true;
  }

  getCurrentUserId(): string | null {
    return this.#currentUserId;
  }

  setCurrentUserId(userId: string | null): void {
    this.#currentUserId = userId;
    this.#logger.debug("[FlagCache] setCurrentUserId", { userId });
  }

  invalidate(userId: string): void {
    const hadEntry = this.#flags.delete(userId);
    this.#logger.debug("[FlagCache] invalidate", { userId, hadEntry });
  }

  clear(): void {
    this.#flags.clear();
    this.#currentUserId = null;
    this.#logger.debug("[FlagCache] clear - Cache cleared");
  }

  #makeCurrent(userId: string, flags: FeatureFlags): void {
    this.#flags.set(userId, flags);
    this.#currentUserId = userId;
  }
}

/** The one cache of the process, bound under its token from the first call on. */
export function getFlagCache(): FlagCache {
  const container = DIContainer.getInstance();
  if (!container.hasBinding(ServiceTokens.FlagCache)) {
    container.bind(ServiceTokens.FlagCache, FlagCache, { type: "singleton" });
  }
  return container.resolve(ServiceTokens.FlagCache);
}
