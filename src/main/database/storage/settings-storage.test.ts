import { expect, it } from "vitest";
import { DEFAULT_FEATURE_FLAGS } from "../../../../shared/settings/feature-flags.ts";
import { addUser, tempActorsDatabase } from "../testing/temp-actors-database.ts";
import { SettingsStorage } from "./settings-storage.ts";

const MODEL_PATHS = {
  "local-gguf-utility-model-path": "/models/utility.gguf",
  "local-embedding-model-path": "",
};

async function newStorage() {
  const api = await tempActorsDatabase();
  addUser(api, "user-1");
  return { api, storage: new SettingsStorage(api.infra) };
}

it("creates a user's settings when they are first needed", async () => {
  const { storage } = await newStorage();
  await expect(storage.getUserSettings("user-1")).resolves.toBeUndefined();
  const created = await storage.getOrCreateUserSettings("user-1");
  expect(created.featureFlags).toEqual(DEFAULT_FEATURE_FLAGS);
  await expect(storage.getOrCreateUserSettings("user-1")).resolves.toEqual(created);
  await expect(storage.createUserSettings("user-1")).rejects.toThrow("UNIQUE");
  await expect(storage.deleteUserSettings("user-1")).resolves.toBe(true);
  await expect(storage.deleteUserSettings("user-1")).resolves.toBe(false);
});

it("lays parallel updates over each other", async () => {
  const { storage } = await newStorage();
  await Promise.all([
    storage.updateUserSettings("user-1", { preferences: { theme: "dark", sort: "name" } }),
    storage.updateUserSettings("user-1", { preferences: { sort: "date" } }),
    storage.setFeatureFlag("user-1", "embedding-enabled", true),
  ]);
  await expect(storage.getUserSettings("user-1")).resolves.toMatchObject({
    featureFlags: { ...DEFAULT_FEATURE_FLAGS, "embedding-enabled": true },
    preferences: { theme: "dark", sort: "date" },
  });
});

it("lets only privileged flows store the paths of model files", async () => {
  const { storage } = await newStorage();
  await expect(storage.updateUserSettings("user-1", { preferences: MODEL_PATHS })).rejects.toThrow(
    "updateUserSettings refused: preferences may not include reserved keys (local-embedding-model-path, local-gguf-utility-model-path); use the corresponding privileged IPC channel instead",
  );
  await expect(storage.getUserSettings("user-1")).resolves.toBeUndefined();
  const bypass = { bypassReservedKeyCheck: true };
  const updated = await storage.updateUserSettings("user-1", { preferences: MODEL_PATHS }, bypass);
  expect(updated.preferences).toEqual(MODEL_PATHS);
});

it("reads empty columns as the defaults", async () => {
  const { api, storage } = await newStorage();
  await storage.createUserSettings("user-1");
  api.get("actors.db").run("UPDATE user_settings SET feature_flags = NULL, preferences = ''");
  await expect(storage.getUserSettings("user-1")).resolves.toMatchObject({
    featureFlags: DEFAULT_FEATURE_FLAGS,
    preferences: {},
  });
});

it("lets a user go on with the defaults when a column is damaged", async () => {
  const { api, storage } = await newStorage();
  await storage.updateUserSettings("user-1", { preferences: { theme: "dark" } });
  api.get("actors.db").run("UPDATE user_settings SET feature_flags = '{\"embedding-ena'");
  await storage.setFeatureFlag("user-1", "local-gemma-enabled", true);
  await expect(storage.getUserSettings("user-1")).resolves.toMatchObject({
    featureFlags: { ...DEFAULT_FEATURE_FLAGS, "local-gemma-enabled": true },
    preferences: { theme: "dark" },
  });
});
