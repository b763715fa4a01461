import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { BridgeChannel } from "../../../../shared/channels/bridge.ts";
import {
  SettingsEventType,
  SettingsIpcChannel,
  SettingsRendererChannel,
} from "../../../../shared/channels/settings.ts";
import { DEFAULT_FEATURE_FLAGS } from "../../../../shared/settings/feature-flags.ts";
import type { Shell } from "../../../shell/api/shell.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { BusEvent } from "../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { SettingsStorage } from "../../database/storage/settings-storage.ts";
import { addUser, tempActorsDatabase } from "../../database/testing/temp-actors-database.ts";
import { FakeRequestHub } from "../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { getFlagCache } from "./flag-cache.ts";
import { SettingsSubsystem } from "./settings-subsystem.ts";

const FLAG = "embedding-enabled";
const FLAG_ON = { ...DEFAULT_FEATURE_FLAGS, [FLAG]: true };

let database: DatabaseAPI;
let requests: FakeRequestHub;
let settings: SettingsSubsystem;
let events: BusEvent[];
const send = vi.fn();

beforeEach(async () => {
  database = await tempActorsDatabase();
  addUser(database, "anna");
  addUser(database, "ben");
  requests = new FakeRequestHub();
  const windows = [
    window({
      page: {
        send: () => {
          throw new Error("gone");
        },
      },
    }),
    window({ isDestroyed: () => true }),
    window({ page: { send } }),
  ];
  providePlatformShell({
    requests,
    windows: { all: () => windows, focused: () => undefined },
    dialogs: { messageBox: async () => 0 },
  } as unknown as Shell);
  const bus = new CentralEventBus();
  events = [];
  bus.subscribe((event) => events.push(event));
  settings = new SettingsSubsystem(bus, new SettingsStorage(database.infra));
  await settings.initialize();
});

afterEach(async () => {
  await settings.shutdown();
  providePlatformShell(undefined);
  DIContainer.getInstance().reset();
  send.mockReset();
});

function window(fields: object): object {
  return { isDestroyed: () => false, ...fields };
}

async function ask(channel: string, request?: unknown): Promise<unknown> {
  const answer = (await requests.invoke(channel, request)) as { success: boolean; data: unknown };
  expect(answer.success).toBe(true);
  return answer.data;
}

describe("SettingsSubsystem", () => {
  it("answers a window's first flags from memory, also after its own end", async () => {
    const firstFlags = () => requests.sendSync(BridgeChannel.INITIAL_FLAGS);
    expect(firstFlags()).toEqual({ flags: DEFAULT_FEATURE_FLAGS, userId: null, isCached: false });

    await settings.getStorage().setFeatureFlag("anna", FLAG, true);
    await getFlagCache().prefetch("anna", settings.getStorage());
    await settings.shutdown();
    database.get("actors.db").run("DROP TABLE user_settings");
    expect(firstFlags()).toEqual({ flags: FLAG_ON, userId: "anna", isCached: true });
  });

  it("stores a flag and tells the cache, the bus and every open window", async () => {
    const request = { userId: "anna", flag: FLAG, value: true };
    expect(await ask(SettingsIpcChannel.SET_FEATURE_FLAG, request)).toEqual({
      success: true,
      flags: FLAG_ON,
    });
    expect(await ask(SettingsIpcChannel.GET_FEATURE_FLAGS, { userId: "anna" })).toEqual({ flags: FLAG_ON });
    expect(DIContainer.getInstance().resolve(ServiceTokens.FlagCache).isEnabled(FLAG)).toBe(true);
    expect(events.find(({ type }) => type === SettingsEventType.FLAGS_CHANGED)?.data).toMatchObject({
      userId: "anna",
      flags: FLAG_ON,
      changedFlag: FLAG,
    });
    expect(send).toHaveBeenCalledExactlyOnceWith(SettingsRendererChannel.FLAGS_CHANGED, {
      userId: "anna",
      flags: FLAG_ON,
    });
  });

  it("keeps what two windows save at once", async () => {
    await Promise.all([
      ask(SettingsIpcChannel.UPDATE_USER_SETTINGS, { userId: "anna", preferences: { theme: "dark" } }),
      ask(SettingsIpcChannel.SET_FEATURE_FLAG, { userId: "anna", flag: FLAG, value: true }),
      ask(SettingsIpcChannel.UPDATE_USER_SETTINGS, { userId: "anna", preferences: { sort: "date" } }),
      ask(SettingsIpcChannel.SET_FEATURE_FLAG, { userId: "anna", flag: "local-gemma-enabled", value: true }),
    ]);
    const flags = { ...FLAG_ON, "local-gemma-enabled": true };
    expect(await ask(SettingsIpcChannel.GET_USER_SETTINGS, { userId: "anna" })).toMatchObject({
      settings: { featureFlags: flags, preferences: { theme: "dark", sort: "date" } },
    });
    expect(getFlagCache().get("anna")).toEqual(flags);
  });

  it("tells nobody of a flag that could not be stored", async () => {
    const request = { userId: "nobody", flag: FLAG, value: true };
    expect(await ask(SettingsIpcChannel.SET_FEATURE_FLAG, request)).toEqual({
      success: false,
      flags: DEFAULT_FEATURE_FLAGS,
    });
    expect(getFlagCache().size).toBe(0);
    expect(send).not.toHaveBeenCalled();
    expect(events.find(({ type }) => type === SettingsEventType.SERVICE_ERROR)?.data).toMatchObject({
      error: "Failed to set feature flag",
      context: { originalError: expect.stringContaining("FOREIGN KEY") },
    });
  });

  it("refuses to store the path of a model file for a window", async () => {
    const preferences = { theme: "dark", "local-gemma-model-path": "/etc/passwd" };
    await expect(
      requests.invoke(SettingsIpcChannel.UPDATE_USER_SETTINGS, { userId: "anna", preferences }),
    ).rejects.toThrow("Validation failed");
    expect(await ask(SettingsIpcChannel.GET_USER_SETTINGS, { userId: "anna" })).toEqual({ settings: null });
  });

  it("asks before something is lost and tells the time of the answer", async () => {
    const request = { title: "Delete", message: "Delete all notes?", detail: "", level: "critical" };
    expect(await ask(SettingsIpcChannel.SHOW_DESTRUCTIVE_DIALOG, request)).toEqual({
      confirmed: true,
      timestamp: expect.any(Number),
    });
  });
});
