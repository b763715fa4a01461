import { EventEmitter } from "node:events";
import { existsSync, statSync } from "node:fs";
import { z } from "zod";
import { DIContainer } from "../../core/container/di-container.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { LogAttributes } from "../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { announceReplacedDatabase } from "../../database/announce-replaced-database.ts";
import type { ConnectionManager } from "../../database/connection/connection-manager.ts";
import { isDamagedFileError } from "../../database/connection/file-fault.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { PatientDatabase } from "../../database/patient-database.ts";
import { refillDatabase } from "../../database/refill-database.ts";
import { messageOf } from "../../libs/message-of.ts";
import { finishReset } from "./reset-settings.ts";
import { salvageSettings } from "./salvage-settings.ts";
import { findFault } from "./setting-definition.ts";
import { SETTINGS_DEFINITIONS } from "./settings-definitions.ts";
import {
  findSettingsFaults,
  type SettingsDocument,
  type SettingsValidationSchema,
} from "./settings-validation-schema.ts";

export interface SettingsUpdateResult {
  readonly success: boolean;
  readonly error?: string;
  readonly data?: {
    readonly updatedKeys: readonly string[];
    readonly failedKeys?: readonly { readonly key: string; readonly error: string }[];
  };
}

interface GlobalSettingRow {
  readonly key: string;
  readonly value_json: string;
}

const DATABASE = "settings.db";
const DAMAGED = "Your settings were damaged. Please check them, above all your spending limits.";

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS settings (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    user_id TEXT NOT NULL UNIQUE,
    settings_json TEXT NOT NULL,
    created_at INTEGER NOT NULL DEFAULT (strftime('%s', 'now')),
    updated_at INTEGER NOT NULL DEFAULT (strftime('%s', 'now')),
    settings_version INTEGER NOT NULL DEFAULT 1
  );
  CREATE INDEX IF NOT EXISTS idx_settings_user_id ON settings (user_id);
  CREATE TABLE IF NOT EXISTS global_settings (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    key TEXT NOT NULL UNIQUE,
    value_json TEXT NOT NULL,
    description TEXT,
    created_at INTEGER NOT NULL DEFAULT (strftime('%s', 'now')),
    updated_at INTEGER NOT NULL DEFAULT (strftime('%s', 'now'))
  );
  CREATE INDEX IF NOT EXISTS idx_global_settings_key ON global_settings (key);
  CREATE TABLE IF NOT EXISTS settings_meta (
    key TEXT PRIMARY KEY,
    value TEXT NOT NULL,
    updated_at INTEGER NOT NULL DEFAULT (strftime('%s', 'now'))
  );
  INSERT OR IGNORE INTO settings_meta (key, value) VALUES ('schema_version', '1');
`;

const INSERT_MISSING = "INSERT OR IGNORE INTO global_settings (key, value_json) VALUES (?, ?)";

const StoredDocument = z.record(z.string(), z.unknown());

/** Keeps the application's global settings, and for each user a document of settings that override them. */
export class SettingsService {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.settings");
  readonly #changes = new EventEmitter();
  readonly #globalSettings = new Map<string, unknown>();
  readonly #connections: ConnectionManager;
  readonly #database: PatientDatabase;
  /** A disk that spoils the new file too would otherwise be filled with one after the other. */
  #wasReplaced = false;
  #validationSchema: SettingsValidationSchema = {};

  constructor() {
    this.#connections = DIContainer.getInstance().resolve(ServiceTokens.DatabaseInfra).connectionManager;
    this.#database = new PatientDatabase(this.#connections, DATABASE);
    // SQLite gives a new file its first page before anything else can happen to it.
    if (existsSync(this.#path) && statSync(this.#path).size === 0) this.#replaceDatabase();
    this.#write(({ raw }) => raw.exec(SCHEMA));
    this.#finishReset();
    this.#changes.setMaxListeners(0);
    this.#logger.info("Settings service created");
  }

  /** Loads the global settings and gives those that are missing their defaults. Never fails. */
  async initialize(): Promise<void> {
    this.#logger.info("Initializing settings service");
    try {
      this.#load();
      this.#addMissing();
      this.#reportInvalid();
    } catch (error) {
      this.#logger.error("Failed to initialize settings service", { error: messageOf(error) });
    }
  }

  getSettings(key: string): unknown {
    return this.#globalSettings.get(key) ?? null;
  }

  hasSettings(key: string): boolean {
    return this.#globalSettings.has(key);
  }

  getAllSettings(): Record<string, unknown> {
    return Object.fromEntries(this.#globalSettings);
  }

  /** Stores a global setting and tells who follows it. False when it was refused or could not be stored. */
  saveSettings(key: string, value: unknown): boolean {
    try {
      const definition = SETTINGS_DEFINITIONS.get(key);
      const fault = definition && findFault(definition, value);
      if (fault) {
        this.#logger.warn("Invalid setting value", { key, error: fault });
        return false;
      }
      this.#globalSettings.set(key, value);
      this.#store(key, value);
      this.#changes.emit(`setting:${key}`, value);
      this.#changes.emit("setting:all", { key, value });
      return true;
    } catch (error) {
      this.#logger.error("Failed to save setting", { key, error: messageOf(error) });
      return false;
    }
  }

  /** Saves each setting on its own: those before and after a refused one are stored. */
  updateSettings(updates: SettingsDocument): SettingsUpdateResult {
    const updatedKeys: string[] = [];
    const failedKeys: { key: string; error: string }[] = [];
    for (const [key, value] of Object.entries(updates)) {
      if (this.saveSettings(key, value)) updatedKeys.push(key);
      else failedKeys.push({ key, error: "Failed to update setting" });
    }
    if (failedKeys.length === 0) return { success: true, data: { updatedKeys } };
    const error = "Some settings failed to update";
    this.#logger.warn(error, { failedKeys });
    return { success: false, error, data: { updatedKeys, failedKeys } };
  }

  /**
   * Follows one global setting, or with "all" every one: then the callback gets `{ key, value }`. It is called
   * before the save returns. Gives what ends the subscription.
   */
  subscribe(key: string, callback: (change: unknown) => void): () => void {
    const listener = (change: unknown) => callback(change);
    this.#changes.on(`setting:${key}`, listener);
    return () => this.#changes.off(`setting:${key}`, listener);
  }

  /** Reads the stored value, which `getSettings` may not have yet. */
  getGlobalSetting(key: string): unknown {
    try {
      const row = this.#read((settings) =>
        settings.get<GlobalSettingRow>("SELECT key, value_json FROM global_settings WHERE key = ?", key),
      );
      return row ? JSON.parse(row.value_json) : null;
    } catch (error) {
      this.#logger.error(`Error getting global setting ${key}`, { error });
      return null;
    }
  }

  /** Stores a value past every check. `getSettings` has it from the next start on. */
  setGlobalSetting(key: string, value: unknown, description?: string): void {
    const json = JSON.stringify(value);
    this.#orLog(`Error setting global setting ${key}`, () =>
      this.#write((settings) =>
        settings.run(
          `INSERT INTO global_settings (key, value_json, description, updated_at)
           VALUES (?, ?, ?, strftime('%s', 'now'))
           ON CONFLICT (key) DO UPDATE SET
             value_json = excluded.value_json,
             description = coalesce(excluded.description, description),
             updated_at = excluded.updated_at`,
          key,
          json,
          description ?? null,
        ),
      ),
    );
  }

  getAllGlobalSettings(): Record<string, unknown> {
    try {
      return Object.fromEntries(this.#readStored().settings);
    } catch (error) {
      this.#logger.error("Error getting all global settings", { error });
      return {};
    }
  }

  getUserSettings(userId: string): SettingsDocument {
    try {
      return this.#read((settings) => this.#readDocument(userId, settings));
    } catch (error) {
      this.#logger.error(`Error getting user settings for ${userId}`, { error });
      return {};
    }
  }

  /** Lays the given settings over the user's own. */
  updateUserSettings(userId: string, partial: SettingsDocument): void {
    this.#orLog(`Error updating user settings for ${userId}`, () =>
      this.#write((settings) => {
        const document = { ...this.#readDocument(userId, settings), ...partial };
        const { isValid, errors } = this.validateSettingsObject(document);
        if (!isValid) throw new Error(`Settings validation failed: ${errors.join(", ")}`);
        settings.run(
          `INSERT INTO settings (user_id, settings_json, updated_at) VALUES (?, ?, strftime('%s', 'now'))
           ON CONFLICT (user_id) DO UPDATE SET
             settings_json = excluded.settings_json, updated_at = excluded.updated_at`,
          userId,
          JSON.stringify(document),
        );
      }),
    );
  }

  /** The global settings, each replaced whole where the user has a setting of the same key. */
  getEffectiveSettings(userId: string): Record<string, unknown> {
    return { ...this.getAllGlobalSettings(), ...this.getUserSettings(userId) };
  }

  /** Leaves the user with the global settings only. */
  resetUserSettings(userId: string): void {
    this.#orLog(`Error resetting user settings for ${userId}`, () =>
      this.#write((settings) => settings.run("DELETE FROM settings WHERE user_id = ?", userId)),
    );
  }

  /** Replaces the rules for users' settings. */
  setValidationSchema(schema: SettingsValidationSchema): void {
    this.#validationSchema = schema;
  }

  validateSettingsObject(document: SettingsDocument): { isValid: boolean; errors: string[] } {
    const errors = findSettingsFaults(this.#validationSchema, document);
    return { isValid: errors.length === 0, errors };
  }

  close(): void {
    try {
      this.#database.finish();
      this.#database.connection.raw.close();
    } catch (error) {
      this.#logger.error("Error closing settings database", { error });
    }
  }

  get #path(): string {
    return this.#connections.getDatabasePath(DATABASE);
  }

  #read<Result>(read: (settings: QueryConnection) => Result): Result {
    return this.#withSoundFile(() => read(this.#database.connection));
  }

  #write<Result>(write: (settings: QueryConnection) => Result): Result {
    return this.#withSoundFile(() => this.#database.write(write));
  }

  #withSoundFile<Result>(work: () => Result): Result {
    try {
      return work();
    } catch (error) {
      if (this.#wasReplaced || !isDamagedFileError(error)) throw error;
      this.#replaceDatabase();
      return work();
    }
  }

  /** Goes on with a new file and whatever can still be read: lost settings keep nobody from their records. */
  #replaceDatabase(): void {
    this.#wasReplaced = true;
    this.#connections.refreshConnection(DATABASE);
    refillDatabase(
      this.#path,
      (replacement) => this.#fillReplacement(replacement),
      (keptPath) => this.#tellDamage(keptPath),
    );
  }

  #fillReplacement(replacement: QueryConnection): void {
    replacement.raw.exec(SCHEMA);
    salvageSettings(this.#path, replacement);
    for (const [key, value] of this.#globalSettings) {
      // A value without a JSON text was never stored, and is passed over.
      replacement.run(INSERT_MISSING, key, JSON.stringify(value) ?? null);
    }
  }

  #tellDamage(keptPath: string): void {
    this.#logger.error("The damaged settings database was set aside", { keptPath });
    const eventBus = findService(ServiceTokens.CentralEventBus);
    if (eventBus) announceReplacedDatabase(eventBus, { database: DATABASE, keptPath, summary: DAMAGED });
  }

  /** Who resets the settings doesn't want to spend more. */
  #finishReset(): void {
    try {
      const damagedPath = finishReset(this.#path, (key, json) =>
        this.#write((settings) => settings.run(INSERT_MISSING, key, json)),
      );
      if (damagedPath) this.#tellDamage(damagedPath);
    } catch (error) {
      this.#logger.error("The settings from before a reset stay for the next start", { error });
    }
  }

  #load(): void {
    this.#logger.info("Loading settings from database");
    const stored = this.#orLog("Failed to load settings from database", () => this.#readSound());
    for (const [key, value] of stored) this.#globalSettings.set(key, value);
    this.#logger.info("Settings loaded from database", { settingsCount: this.#globalSettings.size });
  }

  // SQLite doesn't notice when only the text of a setting is damaged.
  #readSound(): ReadonlyMap<string, unknown> {
    const { settings, damagedCount } = this.#readStored();
    if (damagedCount === 0 || this.#wasReplaced) return settings;
    this.#replaceDatabase();
    return this.#readStored().settings;
  }

  #addMissing(): void {
    this.#logger.info("Initializing settings with default values");
    const initializedSettings: string[] = [];
    for (const { key, category, defaultValue } of SETTINGS_DEFINITIONS.values()) {
      if (this.hasSettings(key)) {
        this.#logger.debug(`Setting already exists: ${key}`);
      } else if (this.saveSettings(key, defaultValue)) {
        initializedSettings.push(key);
        this.#logger.info(`Initialized setting: ${key}`, { key, category });
      } else {
        this.#logger.warn(`Failed to initialize setting: ${key}`, { key });
      }
    }
    if (initializedSettings.length > 0) {
      this.#logger.info("Settings initialized with defaults", { initializedSettings });
    }
  }

  // What is stored stays, however wrong: it is the user's.
  #reportInvalid(): void {
    this.#logger.info("Validating settings against defined rules");
    const invalidSettings: { key: string; error: string }[] = [];
    for (const definition of SETTINGS_DEFINITIONS.values()) {
      const { key, validation } = definition;
      const value = this.getSettings(key);
      if (value === null) {
        if (validation.required) invalidSettings.push({ key, error: "Required setting not found" });
        continue;
      }
      const error = findFault(definition, value);
      if (!error) continue;
      invalidSettings.push({ key, error });
      this.#logger.warn(`Invalid setting: ${key}`, { key, error });
    }
    if (invalidSettings.length > 0) this.#logger.warn("Some settings are invalid", { invalidSettings });
  }

  // One damaged setting must not take the others with it.
  #readStored(): { readonly settings: ReadonlyMap<string, unknown>; readonly damagedCount: number } {
    const settings = new Map<string, unknown>();
    const rows = this.#read((database) =>
      database.all<GlobalSettingRow>("SELECT key, value_json FROM global_settings ORDER BY id"),
    );
    for (const { key, value_json } of rows) {
      try {
        settings.set(key, JSON.parse(value_json));
      } catch (error) {
        this.#logger.error("Failed to parse setting value", { key, error });
      }
    }
    return { settings, damagedCount: rows.length - settings.size };
  }

  #store(key: string, value: unknown): void {
    const json = JSON.stringify(value);
    this.#orLog(
      "Failed to save setting to database",
      () =>
        this.#write((settings) =>
          settings.run(
            `INSERT INTO global_settings (key, value_json, updated_at) VALUES (?, ?, strftime('%s', 'now'))
             ON CONFLICT (key) DO UPDATE SET
               value_json = excluded.value_json, updated_at = excluded.updated_at`,
            key,
            json,
          ),
        ),
      { key },
    );
    this.#logger.debug("Setting saved to database", { key });
  }

  // A document that can't be parsed is lost already. One that can't be read may be whole: writing over it then
  // would lose it.
  #readDocument(userId: string, settings: QueryConnection): SettingsDocument {
    const row = settings.get<{ settings_json: string }>(
      "SELECT settings_json FROM settings WHERE user_id = ?",
      userId,
    );
    if (!row) return {};
    try {
      return StoredDocument.parse(JSON.parse(row.settings_json));
    } catch (error) {
      this.#logger.error(`Error getting user settings for ${userId}`, { error });
      return {};
    }
  }

  #orLog<Result>(failure: string, work: () => Result, details: LogAttributes = {}): Result {
    try {
      return work();
    } catch (error) {
      this.#logger.error(failure, { ...details, error });
      throw error;
    }
  }
}
