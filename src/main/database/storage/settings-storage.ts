import { randomUUID } from "node:crypto";
import { type ZodType, z } from "zod";
import { type FeatureFlags, mergeWithDefaultFlags } from "../../../../shared/settings/feature-flags.ts";
import {
  DEFAULT_PREFERENCES,
  type Preferences,
  RESERVED_PREFERENCE_KEYS,
} from "../../../../shared/settings/preferences.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { QueryConnection } from "../connection/query-connection.ts";
import type { DatabaseInfrastructure } from "../database-infrastructure.ts";
import { writeWithoutStalling } from "../write-without-stalling.ts";

export interface UserSettingsInfo {
  readonly id: string;
  readonly userId: string;
  readonly featureFlags: FeatureFlags;
  readonly preferences: Preferences;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export interface UserSettingsUpdate {
  readonly featureFlags?: FeatureFlags;
  readonly preferences?: Preferences;
}

interface UserSettingsRow {
  readonly id: string;
  readonly user_id: string;
  readonly feature_flags: string | null;
  readonly preferences: string | null;
  readonly created_at: number;
  readonly updated_at: number;
}

const logger = OTelLoggerFactory.getLogger("kestrune.database.settings");

const StoredFlags = z.record(z.string(), z.boolean());
const StoredPreferences = z.record(z.string(), z.unknown());

/** Each user's feature flags and preferences. */
export class SettingsStorage {
  readonly #infrastructure: Pick<DatabaseInfrastructure, "connectionManager">;

  constructor(infrastructure: Pick<DatabaseInfrastructure, "connectionManager">) {
    this.#infrastructure = infrastructure;
  }

  async getUserSettings(userId: string): Promise<UserSettingsInfo | undefined> {
    return find(this.#actors(), userId);
  }

  async getOrCreateUserSettings(userId: string): Promise<UserSettingsInfo> {
    return find(this.#actors(), userId) ?? this.#write((actors) => findOrInsert(actors, userId));
  }

  async createUserSettings(userId: string): Promise<UserSettingsInfo> {
    return this.#write((actors) => insert(actors, userId));
  }

  /** Lays the given flags and preferences over the stored ones. */
  async updateUserSettings(
    userId: string,
    updates: UserSettingsUpdate,
    options: { readonly bypassReservedKeyCheck?: boolean } = {},
  ): Promise<UserSettingsInfo> {
    if (!options.bypassReservedKeyCheck) refuseReservedKeys(updates.preferences ?? {});
    // Reading and writing in one step, so that parallel updates don't undo each other.
    return this.#write((actors) => {
      const current = findOrInsert(actors, userId);
      const updated: UserSettingsInfo = {
        ...current,
        featureFlags: mergeWithDefaultFlags({ ...current.featureFlags, ...updates.featureFlags }),
        preferences: { ...current.preferences, ...updates.preferences },
        updatedAt: Date.now(),
      };
      actors.run(
        "UPDATE user_settings SET feature_flags = ?, preferences = ?, updated_at = ? WHERE user_id = ?",
        JSON.stringify(updated.featureFlags),
        JSON.stringify(updated.preferences),
        updated.updatedAt,
        userId,
      );
      return updated;
    });
  }

  setFeatureFlag(userId: string, flag: string, value: boolean): Promise<UserSettingsInfo> {
    return this.updateUserSettings(userId, { featureFlags: { [flag]: value } });
  }

  async deleteUserSettings(userId: string): Promise<boolean> {
    return this.#write(
      (actors) => actors.run("DELETE FROM user_settings WHERE user_id = ?", userId).changes > 0,
    );
  }

  #write<Result>(write: (actors: QueryConnection) => Result): Promise<Result> {
    return writeWithoutStalling(() => this.#actors(), write);
  }

  #actors(): QueryConnection {
    return this.#infrastructure.connectionManager.getConnection("actors.db");
  }
}

function refuseReservedKeys(preferences: Preferences): void {
  const reserved = RESERVED_PREFERENCE_KEYS.filter((key) => Object.hasOwn(preferences, key));
  if (reserved.length === 0) return;
  throw new Error(
    `updateUserSettings refused: preferences may not include reserved keys (${reserved.join(", ")}); use the corresponding privileged IPC channel instead`,
  );
}

function findOrInsert(actors: QueryConnection, userId: string): UserSettingsInfo {
  return find(actors, userId) ?? insert(actors, userId);
}

function find(actors: QueryConnection, userId: string): UserSettingsInfo | undefined {
  const row = actors.get<UserSettingsRow>("SELECT * FROM user_settings WHERE user_id = ?", userId);
  return (
    row && {
      id: row.id,
      userId: row.user_id,
      featureFlags: mergeWithDefaultFlags(readColumn(row, "feature_flags", StoredFlags)),
      preferences: readColumn(row, "preferences", StoredPreferences) ?? DEFAULT_PREFERENCES,
      createdAt: row.created_at,
      updatedAt: row.updated_at,
    }
  );
}

// A damaged column must not keep its user from ever changing a setting again.
function readColumn<Content>(
  row: UserSettingsRow,
  column: "feature_flags" | "preferences",
  schema: ZodType<Content>,
): Content | undefined {
  const text = row[column];
  if (!text) return undefined;
  try {
    return schema.parse(JSON.parse(text));
  } catch (error) {
    logger.error("Stored user settings can't be read; the defaults stand in", {
      userId: row.user_id,
      column,
      error: messageOf(error),
    });
    return undefined;
  }
}

function insert(actors: QueryConnection, userId: string): UserSettingsInfo {
  const now = Date.now();
  const settings: UserSettingsInfo = {
    id: `user-settings-${randomUUID()}`,
    userId,
    featureFlags: mergeWithDefaultFlags(),
    preferences: DEFAULT_PREFERENCES,
    createdAt: now,
    updatedAt: now,
  };
  actors.run(
    `INSERT INTO user_settings (id, user_id, feature_flags, preferences, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?)`,
    settings.id,
    userId,
    JSON.stringify(settings.featureFlags),
    JSON.stringify(settings.preferences),
    now,
    now,
  );
  return settings;
}
