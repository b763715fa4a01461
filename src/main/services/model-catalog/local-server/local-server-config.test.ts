import { beforeEach, describe, expect, it, vi } from "vitest";
import type { LocalServerReachability } from "../../../../../shared/models/local-server-state.ts";
import {
  getLocalServerConfigState,
  type LocalServerControl,
  setLocalServerConfigState,
} from "./local-server-config-state.ts";
import { createLocalServerConfigStore } from "./local-server-config-store.ts";

const FOUND: LocalServerReachability = {
  ...{
    configured: true,
    reachable: true,
    modelIds: ["llama"],
    checkedAt: 5,
    baseUrl: "http://localhost:1234/v1",
  },
};
const GONE: LocalServerReachability = { configured: true, reachable: false, modelIds: [], checkedAt: 6 };

const recomputeCatalog = vi.fn();
let preferences: Record<string, unknown>;
let providers: LocalServerControl | undefined;

const store = createLocalServerConfigStore({
  getUserSettings: async () => ({ preferences }) as never,
  updateUserSettings: async (_userId, updates) => {
    preferences = { ...preferences, ...updates.preferences };
    return {} as never;
  },
});
const deps = {
  getActiveUserId: () => "ada",
  getStore: () => store,
  getProviderManager: () => providers,
  recomputeCatalog,
};

beforeEach(() => {
  preferences = { theme: "dark" };
  recomputeCatalog.mockClear();
  let reachability: LocalServerReachability | undefined;
  let isEnabled = true;
  providers = {
    getLocalServerReachability: () => reachability,
    applyLocalServerEnabled: (enabled) => {
      isEnabled = enabled;
    },
    refreshLocalServerModels: async () => (reachability = isEnabled ? FOUND : GONE),
    disableLocalServer: () => {
      reachability = GONE;
    },
  };
});

describe("The switch of the local model server", () => {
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
    expect(recomputeCatalog).toHaveBeenCalledTimes(2);
  });

  it("is only remembered before the assistant is ready", async () => {
    providers = undefined;
    expect(await setLocalServerConfigState(false, deps)).toEqual({ enabled: false, reachability: null });
    expect(await store.getEnabled("ada")).toBe(false);
    expect(recomputeCatalog).not.toHaveBeenCalled();
  });
});
