import { readdirSync } from "node:fs";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { ExternalServiceIpcChannel } from "../../../../shared/channels/external-services.ts";
import { FilesystemIpcChannel } from "../../../../shared/channels/filesystem.ts";
import { SettingsLegacyIpcChannel } from "../../../../shared/channels/settings-legacy.ts";
import { SystemIpcChannel } from "../../../../shared/channels/system.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { ExternalServiceHandlers } from "./external-services/external-service-handlers.ts";
import { FilesystemHandlers } from "./filesystem/filesystem-handlers.ts";
import { SettingsHandlers } from "./settings/settings-handlers.ts";
import { SystemHandlers } from "./system/system-handlers.ts";
import { HandlersDesktop } from "./testing/handlers-desktop.ts";

let desktop: HandlersDesktop;
const change = vi.fn();

beforeEach(() => {
  desktop = new HandlersDesktop();
  vi.spyOn(console, "error").mockReturnValue();
  desktop.bind(ServiceTokens.UserService, {
    getActiveUser: async () => null,
    updateUser: change,
    updateActiveUserOnboarding: change,
  });
  desktop.bind(ServiceTokens.SettingsService, { saveSettings: change });
  desktop.bind(ServiceTokens.SecretStore, { saveSecret: change, deleteSecret: change, fetchSecret: change });
  for (const family of [SystemHandlers, FilesystemHandlers, SettingsHandlers, ExternalServiceHandlers]) {
    desktop.start(family);
  }
});
afterEach(() => {
  desktop.shutdown();
  vi.restoreAllMocks();
});

const ODD_PAYLOADS = [
  undefined,
  null,
  0,
  "text",
  Number.NaN,
  [],
  [null],
  () => {},
  {
    path: 5,
    content: {},
    userId: {},
    key: 5,
    service: [],
    token: {},
    data: "x",
    onboarded: "x",
    userInitiated: true,
  },
  { path: "", userId: "", key: "", service: "", data: null, onboarding_step: 0.5, userInitiated: true },
  Object.assign(Object.create(null), { path: null, onboarded: [] }),
];

const { SELECT_AND_SAVE_EMBEDDING_MODEL, VALIDATE_AND_SAVE_UTILITY_MODEL, ...files } = FilesystemIpcChannel;
const { SAVE_USER, SET_ONBOARDING, SAVE_SETTINGS, ...settings } = SettingsLegacyIpcChannel;

it.each([
  SystemIpcChannel.ALERT_DIALOGUE,
  SELECT_AND_SAVE_EMBEDDING_MODEL,
  VALIDATE_AND_SAVE_UTILITY_MODEL,
  files.SELECT_AND_SAVE_UTILITY_MODEL,
  files.VALIDATE_PATH,
  files.GET_FILE_METADATA,
  files.COPY_FILE,
  files.SAVE_FILE,
  files.WRITE_FILE,
  SAVE_USER,
  SET_ONBOARDING,
  SAVE_SETTINGS,
  settings.SET_TOKEN,
  settings.DELETE_TOKEN,
  settings.VERIFY_REMOTE_TOKEN,
  ExternalServiceIpcChannel.FETCH_LINK_PREVIEW,
])("%s refuses requests of any other shape, and does nothing", async (channel) => {
  const before = readdirSync(desktop.userData);
  for (const payload of ODD_PAYLOADS) {
    const answer = await desktop.requests.invoke(channel, payload).catch((error: Error) => error.message);
    const isRefusal = /Invalid|"(?:status|state)":"error"|"(?:ok|success)":false/.test(
      JSON.stringify(answer) ?? "Invalid",
    );
    expect(isRefusal, `${JSON.stringify(payload)} is answered with ${JSON.stringify(answer)}`).toBe(true);
  }
  for (const spy of [change, desktop.openDialog, desktop.saveDialog, desktop.messageBox, desktop.quit]) {
    expect(spy).not.toHaveBeenCalled();
  }
  expect(readdirSync(desktop.userData)).toEqual(before);
});
