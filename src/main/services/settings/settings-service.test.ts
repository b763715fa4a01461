import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { ReplacedDatabase } from "../../../../shared/channels/database.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import { resetSettings } from "./reset-settings.ts";
import { SETTINGS_DEFINITIONS } from "./settings-definitions.ts";
import { SettingsService } from "./settings-service.ts";

let database: QueryConnection;
let settings: SettingsService;
let path: string;

beforeEach(async () => {
  const infrastructure = tempInfrastructure();
  DIContainer.getInstance().bind(ServiceTokens.DatabaseInfra, infrastructure, { type: "singleton" });
  database = infrastructure.connectionManager.getConnection("settings.db");
  path = infrastructure.connectionManager.getDatabasePath("settings.db");
  settings = await start();
});

afterEach(() => DIContainer.getInstance().reset());

async function start(): Promise<SettingsService> {
  const service = new SettingsService();
  await service.initialize();
  return service;
}

function closeDatabases(): Promise<void> {
  const { connectionManager } = DIContainer.getInstance().resolve(ServiceTokens.DatabaseInfra);
  return connectionManager.closeAllConnections();
}

function overwrite(key: string, json: string): void {
  database.run("UPDATE global_settings SET value_json = ? WHERE key = ?", json, key);
}

describe("global settings", () => {
  it("have their defaults from the first start on", () => {
    const defaults = Object.fromEntries(
      [...SETTINGS_DEFINITIONS].map(([key, { defaultValue }]) => [key, defaultValue]),
    );
    expect(settings.getAllSettings()).toEqual(defaults);
    expect(settings.getAllGlobalSettings()).toEqual(defaults);
    expect(settings.hasSettings("telegramBotIdentity")).toBe(true);
  });

  it("outlive a restart, also when a definition no longer allows them", async () => {
    settings.saveSettings("renderAliases", false);
    settings.saveSettings("sidebar", { width: 240 });
    overwrite("terminalSetupState", '"paused"');
    expect((await start()).getAllSettings()).toMatchObject({
      renderAliases: false,
      sidebar: { width: 240 },
      terminalSetupState: "paused",
    });
  });

  it("get their default back when the stored text is damaged", async () => {
    settings.saveSettings("sidebar", { width: 240 });
    overwrite("appUpdate", '{"autoUpdate":tr');
    overwrite("sidebar", "");
    expect(settings.getAllGlobalSettings()).toMatchObject({ renderAliases: true });
    const restarted = await start();
    expect(restarted.getSettings("appUpdate")).toEqual({ autoUpdate: false });
    expect(restarted.getGlobalSetting("appUpdate")).toEqual({ autoUpdate: false });
    expect(restarted.hasSettings("sidebar")).toBe(false);
    expect(restarted.saveSettings("sidebar", { width: 300 })).toBe(true);
  });

  it("are announced once they are stored, and not when they are refused", () => {
    const heard: unknown[] = [];
    const unsubscribe = settings.subscribe("terminalSetupState", (value) => heard.push(value));
    settings.subscribe("all", (change) => heard.push(change));
    expect(settings.saveSettings("terminalSetupState", "linked")).toBe(true);
    expect(settings.saveSettings("terminalSetupState", "Linked")).toBe(false);
    unsubscribe();
    settings.saveSettings("terminalSetupState", "token_only");
    expect(heard).toEqual([
      "linked",
      { key: "terminalSetupState", value: "linked" },
      { key: "terminalSetupState", value: "token_only" },
    ]);
  });

  it("report a full disk and can be saved again when there is room", () => {
    const listener = vi.fn();
    settings.subscribe("all", listener);
    const pages = database.raw.pragma("page_count", { simple: true });
    database.raw.pragma(`max_page_count = ${pages}`);
    const notes = "x".repeat(100_000);
    expect(settings.saveSettings("notes", notes)).toBe(false);
    expect(() => settings.updateUserSettings("anna", { notes })).toThrow("full");
    expect(listener).not.toHaveBeenCalled();
    expect(settings.getGlobalSetting("notes")).toBeNull();

    database.raw.pragma("max_page_count = 100000");
    expect(settings.saveSettings("notes", notes)).toBe(true);
  });

  it("are saved one by one when several are given", () => {
    expect(settings.updateSettings({ renderRawUri: false, telegramOwnerUserId: 0, other: 1 })).toEqual({
      success: false,
      error: "Some settings failed to update",
      data: {
        updatedKeys: ["renderRawUri", "other"],
        failedKeys: [{ key: "telegramOwnerUserId", error: "Failed to update setting" }],
      },
    });
    expect(settings.getGlobalSetting("renderRawUri")).toBe(false);
  });

  it("can be stored past the checks, for the next start", async () => {
    settings.setGlobalSetting("limit", 1, "Requests at once");
    settings.setGlobalSetting("limit", 2);
    expect(settings.getSettings("limit")).toBeNull();
    expect(settings.getGlobalSetting("limit")).toBe(2);
    expect(database.get("SELECT description FROM global_settings WHERE key = 'limit'")).toEqual({
      description: "Requests at once",
    });
    expect((await start()).getSettings("limit")).toBe(2);
  });
});

describe("when their file is damaged", () => {
  const PAGE_BYTES = 4096;
  const LIMITS = { dailyMaxUsd: 2, maxCostUsd: null };
  const publish = vi.fn<(event: { data: ReplacedDatabase }) => void>();

  beforeEach(() => {
    publish.mockClear();
    const eventBus = { publish } as never;
    DIContainer.getInstance().bind(ServiceTokens.CentralEventBus, eventBus, { type: "singleton" });
    settings.saveSettings("assistantSpendingLimits", LIMITS);
    // More than fits on one page, so that one can be damaged without the others.
    for (let n = 0; n < 10; n += 1) settings.saveSettings(`notes${n}`, String(n).repeat(2000));
    settings.updateUserSettings("anna", { theme: "dark" });
  });

  async function damage(change: (bytes: Buffer) => Buffer | string): Promise<void> {
    await closeDatabases();
    writeFileSync(path, change(readFileSync(path)));
  }
  // SQLite leaves copies of a row where it no longer reads them.
  const placesOf = (bytes: Buffer, text: string) => {
    const places: number[] = [];
    for (let at = bytes.indexOf(text); at >= 0; at = bytes.indexOf(text, at + 1)) places.push(at);
    return places;
  };
  const spoilPagesOf = (text: string) => (bytes: Buffer) => {
    const pages = placesOf(bytes, text).map((place) => Math.floor(place / PAGE_BYTES) * PAGE_BYTES);
    for (const start of pages) bytes.fill(0xff, start, start + PAGE_BYTES);
    return bytes;
  };
  const spoilWord = (text: string) => (bytes: Buffer) => {
    for (const place of placesOf(bytes, text)) bytes.fill(0, place, place + text.length);
    return bytes;
  };
  const tellings = () => publish.mock.calls.map(([{ data }]) => data.summary);
  const TOLD = ["Your settings were damaged. Please check them, above all your spending limits."];

  it("those that can be read are taken over at the next start, which is told once", async () => {
    await damage(spoilPagesOf("5".repeat(2000)));
    // An earlier start was killed over it.
    writeFileSync(`${path}.new`, "cut off");
    const restarted = await start();
    expect(restarted.getSettings("assistantSpendingLimits")).toEqual(LIMITS);
    expect(restarted.getSettings("notes9")).toBe("9".repeat(2000));
    expect(restarted.hasSettings("notes5")).toBe(false);
    expect(restarted.getUserSettings("anna")).toEqual({ theme: "dark" });
    await start();
    expect(tellings()).toEqual(TOLD);
    expect(readFileSync(publish.mock.calls[0]![0].data.keptPath).includes("9".repeat(2000))).toBe(true);
  });

  it("nothing is lost that was read before", async () => {
    await damage(spoilPagesOf('{"dailyMaxUsd":2'));
    // It stands on the same page.
    expect(settings.saveSettings("appUpdate", { autoUpdate: true })).toBe(true);
    expect(tellings()).toEqual(TOLD);
    const restarted = await start();
    expect(restarted.getSettings("assistantSpendingLimits")).toEqual(LIMITS);
    expect(restarted.getSettings("appUpdate")).toEqual({ autoUpdate: true });
  });

  it.each([
    ["no database any more", () => "no database any more".repeat(500)],
    ["empty", () => ""],
    ["spoiled where the limits stand", spoilWord('{"dailyMaxUsd":2')],
  ])("the person is told when it is %s", async (_, change) => {
    await damage(change);
    expect((await start()).getSettings("appUpdate")).toEqual({ autoUpdate: false });
    expect(tellings()).toEqual(TOLD);
  });

  it("a reset still finds the limits on spending, or the person is told", async () => {
    const indexes = database.all<{ rootpage: number }>(
      "SELECT rootpage FROM sqlite_master WHERE type = 'index' AND tbl_name = 'global_settings'",
    );
    await damage((bytes) => {
      for (const { rootpage } of indexes)
        bytes.fill(0xff, (rootpage - 1) * PAGE_BYTES, rootpage * PAGE_BYTES);
      return bytes;
    });
    resetSettings(path);
    expect((await start()).getSettings("assistantSpendingLimits")).toEqual(LIMITS);
    expect(tellings()).toEqual([]);

    await damage(spoilPagesOf('{"dailyMaxUsd":2'));
    resetSettings(path);
    await start();
    expect(tellings()).toEqual(TOLD);
  });
});

it("After a reset, only the limits on spending are as before", async () => {
  settings.saveSettings("assistantSpendingLimits", { dailyMaxUsd: 2, maxCostUsd: 1 });
  settings.saveSettings("appUpdate", { autoUpdate: true });
  // As after a crash, the file is not closed in order.
  database.raw.pragma("wal_checkpoint(TRUNCATE)");
  const bytes = readFileSync(path);
  await closeDatabases();
  writeFileSync(path, bytes);
  vi.spyOn(Date, "now").mockReturnValueOnce(1_000);
  resetSettings(path);
  // The next start failed early, and the person tried the same again.
  writeFileSync(path, "");
  resetSettings(path);
  const restarted = await start();
  expect(restarted.getSettings("assistantSpendingLimits")).toEqual({ dailyMaxUsd: 2, maxCostUsd: 1 });
  expect(restarted.getSettings("appUpdate")).toEqual({ autoUpdate: false });
  expect(readdirSync(dirname(path)).filter((name) => name.includes("reset"))).toEqual([]);
});

describe("a user's settings", () => {
  it("replace global ones whole until they are reset", () => {
    settings.updateUserSettings("anna", { appUpdate: { channel: "beta" } });
    settings.updateUserSettings("anna", { theme: "dark" });
    expect(settings.getEffectiveSettings("anna")).toMatchObject({
      appUpdate: { channel: "beta" },
      theme: "dark",
      renderRawUri: true,
    });
    settings.resetUserSettings("anna");
    settings.resetUserSettings("ben");
    expect(settings.getEffectiveSettings("anna")).toEqual(settings.getAllSettings());
  });

  it("start anew when the stored document is damaged, but not when it can't be read", () => {
    settings.updateUserSettings("anna", { theme: "dark" });
    database.run("UPDATE settings SET settings_json = '[1'");
    expect(settings.getUserSettings("anna")).toEqual({});
    settings.updateUserSettings("anna", { size: 2 });
    expect(settings.getUserSettings("anna")).toEqual({ size: 2 });

    const read = vi.spyOn(database, "get").mockImplementationOnce(() => {
      throw new Error("disk I/O error");
    });
    expect(() => settings.updateUserSettings("anna", { theme: "light" })).toThrow("disk I/O error");
    read.mockRestore();
    expect(settings.getUserSettings("anna")).toEqual({ size: 2 });
  });

  it("must follow the rules that are set", () => {
    const isEven = (value: unknown) => Number(value) % 2 === 0;
    settings.setValidationSchema({
      name: { type: "string", required: true, minLength: 2, maxLength: 0, pattern: /^[a-z]+$/g },
      level: { type: "number", maxValue: 0, enum: [0, 2], validate: isEven },
      tags: { type: "array" },
      place: { type: "object" },
    });
    const faultsOf = (document: Record<string, unknown>) => settings.validateSettingsObject(document).errors;
    expect(faultsOf({ name: "anna", level: 0, tags: [], place: {}, other: 1 })).toEqual([]);
    expect(faultsOf({ name: "B", level: 1, tags: {}, place: [] })).toEqual([
      'Setting "name" must be at least 2 characters long',
      'Setting "name" must match pattern /^[a-z]+$/g',
      'Setting "level" must be at most 0',
      'Setting "level" must be one of: 0, 2',
      'Setting "level" failed custom validation',
      'Setting "tags" must be an array',
      'Setting "place" must be an object',
    ]);
    expect(() => settings.updateUserSettings("anna", { level: "1" })).toThrow(
      'Settings validation failed: Setting "name" is required, Setting "level" must be a number',
    );
    expect(settings.getUserSettings("anna")).toEqual({});
  });
});
