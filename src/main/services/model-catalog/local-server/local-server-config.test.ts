/*
 * Runs the config functions against the real config store, over an in-memory preferences object
 * and a small provider manager that remembers its switch and address. The preferences and the
 * manager are set up anew before each test, which then checks what was answered, what was stored
 * and how often the catalogue was recomputed. The last cases cover the options for the providers,
 * which need none of this state.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { LocalServerReachability } from "../../../../../shared/models/local-server-state.ts";
import {
  getLocalServerConfigState,
  type LocalServerControl,
  setLocalServerAddress,
  setLocalServerConfigState,
} from "./local-server-config-state.ts";
import { createLocalServerConfigStore, localServerProviderOptions } from "./local-server-config-store.ts";

/**
 * What a successful look finds. Its checkedAt must not turn up in an answer.
 */
const FOUND: LocalServerReachability = {
  configured: true,
  reachable: true,
  modelIds: ["llama"],
  checkedAt: 5,
  baseUrl: "http://localhost:1234/v1",
};
const GONE: LocalServerReachability = { configured: true, reachable: false, modelIds: [], checkedAt: 6 };

const recomputeCatalog = vi.fn();
let preferences: Record<string, unknown>;
let providers: LocalServerControl | undefined;

const store = createLocalServerConfigStore({
  getUserSettings: async () => ({ preferences }) as never,
  updateUserSettings: async (_userId, updates) => {
    // Merges one level deep, so that writing one entry leaves the theme and the other entry alone.
    preferences = { ...preferences, ...updates.preferences };
    return {} as never;
  },
});
const deps = {
  getActiveUserId: () => "ada",
  getStore: () => store,
  // Reads the variable on each call, so a test can take the manager away.
  getProviderManager: () => providers,
  recomputeCatalog,
};

beforeEach(() => {
  preferences = { theme: "dark" };
  recomputeCatalog.mockClear();
  let reachability: LocalServerReachability | undefined;
  let isEnabled = true;
  let address = FOUND.baseUrl!;
  providers = {
    getLocalServerReachability: () => reachability,
    applyLocalServerEnabled: (enabled) => {
      isEnabled = enabled;
    },
    applyLocalServerAddress: (baseUrl = FOUND.baseUrl!) => {
      address = baseUrl;
    },
    // The result depends on the switch and address at the time of the call, so applying them after
    // the refresh would fail the tests.
    refreshLocalServerModels: async () => (reachability = isEnabled ? { ...FOUND, baseUrl: address } : GONE),
    disableLocalServer: () => {
      reachability = GONE;
    },
  };
});

describe("The switch of the local model server", () => {
  // Nothing stored, the wrong type, and the right shape with the wrong type inside. The null shows
  // that reading alone doesn't look for the server.
  it.each([undefined, "off", { enabled: "no" }])("is on where %j is stored", async (stored) => {
    preferences["local-server"] = stored;
    expect(await getLocalServerConfigState(deps)).toEqual({ enabled: true, reachability: null });
  });

  it("takes effect at once, and is remembered beside other settings", async () => {
    expect(await setLocalServerConfigState(false, deps)).toEqual({
      enabled: false,
      reachability: { configured: true, reachable: false, modelIds: [] },
    });
    expect(preferences).toEqual({ theme: "dark", "local-server": { enabled: false } });
    expect((await getLocalServerConfigState(deps)).enabled).toBe(false);

    const { checkedAt: _, ...found } = FOUND;
    expect(await setLocalServerConfigState(true, deps)).toEqual({ enabled: true, reachability: found });
    // Once for switching off and once for switching on; the read between them doesn't count.
    expect(recomputeCatalog).toHaveBeenCalledTimes(2);
  });

  it("is only remembered before the assistant is ready", async () => {
    providers = undefined;
    expect(await setLocalServerConfigState(false, deps)).toEqual({ enabled: false, reachability: null });
    expect(await store.getEnabled("ada")).toBe(false);
    expect(recomputeCatalog).not.toHaveBeenCalled();
  });
});

describe("The address of the local model server", () => {
  const OLLAMA = "http://127.0.0.1:11434/v1";

  it("is looked at as soon as it is given, and kept apart from the switch", async () => {
    // The spaces and the final slash are gone from what is stored and looked at.
    expect(await setLocalServerAddress(` ${OLLAMA}/ `, deps)).toMatchObject({
      address: OLLAMA,
      reachability: { baseUrl: OLLAMA },
    });
    await setLocalServerConfigState(false, deps);
    expect(preferences).toMatchObject({ "local-server": { enabled: false }, "local-server-address": OLLAMA });
    expect(await getLocalServerConfigState(deps)).toMatchObject({ enabled: false, address: OLLAMA });
    // The server is off here, yet the empty text still clears the stored address.
    expect(await setLocalServerAddress("", deps)).not.toHaveProperty("address");
    expect(await store.getAddress("ada")).toBeUndefined();
  });

  it("is refused outside this computer", async () => {
    await expect(setLocalServerAddress("http://models.example/v1", deps)).rejects.toThrow("loopback");
    // Refused before anything was written.
    expect(await store.getAddress("ada")).toBeUndefined();
  });

  // With an address, enabled is spelled out either way; without one, just when it is false.
  it.each([
    [true, undefined, {}],
    [false, undefined, { localServer: { enabled: false } }],
    [true, OLLAMA, { localServer: { enabled: true, baseUrl: OLLAMA } }],
    [false, OLLAMA, { localServer: { enabled: false, baseUrl: OLLAMA } }],
  ])("goes to the providers only if somebody has set one (%j, %j)", (enabled, address, options) => {
    expect(localServerProviderOptions(enabled, address)).toEqual(options);
  });
});
