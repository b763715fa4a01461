/*
 * Runs the settings handlers through their channels, with a fake desktop, a fake secure storage
 * and, for verification, a local HTTP server. Each test gets a new desktop and calls start itself,
 * because some need a storage of their own. Requests go out through ask or, where the user's
 * action is needed, askAsUser. The checks look at the answers and also at what was sent to the
 * window, what was logged and whether the storage was reached.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { SettingsLegacyIpcChannel as Channel } from "../../../../../shared/channels/settings-legacy.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { getPlatformShell, providePlatformShell } from "../../../core/platform/platform-shell.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { bindSecretServices } from "../../../services/secrets/testing/bind-secret-services.ts";
import { FakeSecureStorage } from "../../../services/secrets/testing/fake-secure-storage.ts";
import type { User } from "../../../services/users/user.ts";
import { HandlersDesktop } from "../testing/handlers-desktop.ts";
import { MAX_TOKEN_LENGTH } from "./service-token-requests.ts";
import { SettingsHandlers } from "./settings-handlers.ts";

const TOKEN = "secret-token-of-anna";

/**
 * vi.mock is lifted above the imports, so its object has to be created by vi.hoisted to exist in
 * time. The verification test fills in the address once its server has a port, which works because
 * buildUrl reads it at each call.
 */
const readwise = vi.hoisted(() => ({ V2_AUTH_URL: "" }));
vi.mock("../../../features/import-v2/plugins/readwise/api/readwise-addresses.ts", () => readwise);

let desktop: HandlersDesktop;

beforeEach(() => {
  desktop = new HandlersDesktop();
});

afterEach(() => desktop.shutdown());

/**
 * The same fake goes to the secret services and to the platform shell, so both see one storage.
 * The rest of the shell stays as it was.
 */
function start(secureStorage = new FakeSecureStorage()): void {
  const shell = getPlatformShell();
  bindSecretServices(tempInfrastructure(), secureStorage);
  providePlatformShell({ ...shell, secureStorage });
  desktop.start(SettingsHandlers);
}

const ask = (channel: string, payload?: object) => desktop.requests.invoke(channel, payload);
/**
 * The payload is spread last, so a test could still override userInitiated.
 */
const askAsUser = (channel: string, payload?: object) => ask(channel, { userInitiated: true, ...payload });
const store = (token: string) => askAsUser(Channel.SET_TOKEN, { service: "Readwise", token });
const service = { service: "Readwise" };

describe("tokens of outside services", () => {
  it("are kept, shown masked and deleted, and no log or message holds one", async () => {
    start();
    const stored = await store(TOKEN);
    expect(stored).toMatchObject({ status: "success", data: { metadata: { scope: "api-token:Readwise" } } });
    // With 20 characters the token is past the 16 from which maskToken shows the last four.
    expect(await askAsUser(Channel.GET_SECURE_TOKEN, service)).toMatchObject({
      data: { service: "Readwise", maskedToken: "••••••••anna" },
    });
    expect(await ask(Channel.GET_TOKEN_METADATA, service)).toMatchObject({ status: "success" });
    expect(await ask(Channel.DELETE_TOKEN, service)).toMatchObject({ status: "success" });
    expect(await ask(Channel.DELETE_TOKEN, service)).toMatchObject({ status: "warning" });
    expect(await ask(Channel.GET_TOKEN_METADATA, service)).toMatchObject({ status: "missing" });

    const { sent } = desktop.window.page;
    // Two notices for one save and two deletions: the second deletion found nothing and so
    // announced nothing.
    expect(sent.map(({ payload }) => (payload as { deleted?: true }[])[0]!.deleted)).toEqual([
      undefined,
      true,
    ]);
    // The second half of the pattern catches the masked form too, which belongs in answers only.
    expect(JSON.stringify([sent, desktop.log.mock.calls])).not.toMatch(/secret-token|•anna/);
  });

  it.each([
    Channel.SET_TOKEN,
    Channel.GET_SECURE_TOKEN,
    Channel.TRY_MODEL_KEY,
    Channel.PREPARE_SECURE_STORAGE,
  ])("%s never reaches the keyring without the user", async (channel) => {
    const secureStorage = new FakeSecureStorage();
    start(secureStorage);
    // The string "true" is there because only the boolean counts as the user's action.
    for (const userInitiated of [undefined, false, "true"]) {
      const answer = await ask(channel, { ...service, token: TOKEN, userInitiated });
      const message = "Secure storage access requires a user-initiated action";
      expect(answer).toEqual({ status: "error", message, data: null });
    }
    // The refusals alone would not prove this, since the storage could have been reached before
    // they were given.
    expect(secureStorage.reached).toBe(0);
  });

  it("have a length of at least one character and at most what is allowed", async () => {
    start();
    expect(await store("")).toMatchObject({ message: "Token value is required" });
    expect(await store("x".repeat(MAX_TOKEN_LENGTH))).toMatchObject({ status: "success" });
    const tooLong = await store("x".repeat(MAX_TOKEN_LENGTH + 1));
    expect(tooLong).toMatchObject({ message: "Token exceeds maximum length" });
    const misnamed = { service: "a:b", token: TOKEN };
    expect(await askAsUser(Channel.SET_TOKEN, misnamed)).toMatchObject({ status: "error" });
  });

  it("are verified by the service itself", async () => {
    // The server reads this at each request, so the loop below changes its answer without a
    // restart.
    let status = 204;
    const server = createServer(({ url, headers }, response) => {
      // A wrong path or header gets a 500, so the valid verdict below also proves that the address
      // and the token were sent as expected.
      const isRight = url === "/api/v2/auth/" && headers.authorization === `Token ${TOKEN}`;
      response.writeHead(isRight ? status : 500).end();
    });
    // Port 0 lets the system pick a free one, which is why the address is put together only after
    // listening.
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    readwise.V2_AUTH_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}/api/v2/auth/`;
    start();
    const verify = () => askAsUser(Channel.VERIFY_REMOTE_TOKEN, service);
    expect(await verify()).toEqual({ status: "success", data: { valid: false, error: "No token found" } });
    await store(TOKEN);
    expect(await verify()).toEqual({ status: "success", data: { valid: true } });
    // A 200 is a success in HTTP, but this service's entry expects 204, so it does not vouch for
    // the token.
    for (const [answered, error] of [
      [401, "Token is invalid or expired"],
      [200, "Unexpected answer to the token"],
      [429, "Service is unavailable"],
      [500, "Service is unavailable"],
    ] as const) {
      status = answered;
      expect(await verify()).toMatchObject({ data: { valid: false, error } });
    }
    server.close();
    // close() only stops new connections. Ending the open ones as well makes sure that the next
    // request can't reuse one and fails on the network.
    server.closeAllConnections();
    expect(await verify()).toMatchObject({ data: { error: "Network error during verification" } });
  });
});

it("asks for consent before it does without a keyring", async () => {
  start(new FakeSecureStorage("basic_text"));
  const prepare = (acceptPlaintextFallback: unknown) =>
    askAsUser(Channel.PREPARE_SECURE_STORAGE, { acceptPlaintextFallback });
  const status = () => ask(Channel.GET_SECURE_STORAGE_STATUS);
  expect(await status()).toEqual({ status: "success", data: { state: "not-attempted" } });
  // Consent must be the boolean true; "yes" counts as none, and the save that follows fails.
  expect(await prepare("yes")).toMatchObject({ status: "plaintext-fallback-required" });
  expect(await store(TOKEN)).toMatchObject({ message: "Failed to store token" });
  expect(await prepare(true)).toMatchObject({ status: "success" });
  expect(await status()).toMatchObject({ data: { state: "ready" } });
  expect(await store(TOKEN)).toMatchObject({ status: "success" });
});

it("tells the window of a setting only once it is stored", async () => {
  // Accepts only true and returns false for the rest, so the first save is refused without an
  // exception.
  const saveSettings = vi.fn((_key: string, value: unknown) => value === true);
  start();
  // Bound after the start, which works because the handler resolves the settings service at each
  // request.
  desktop.bind(ServiceTokens.SettingsService, { saveSettings });
  const save = (value: unknown) => ask(Channel.SAVE_SETTINGS, { key: "renderRawUri", value });
  expect(await save("refused")).toMatchObject({ status: "error", message: "Failed to save settings" });
  expect(desktop.window.page.sent).toEqual([]);
  expect(await save(true)).toMatchObject({ status: "success" });
  const payload = { key: "renderRawUri", value: true };
  expect(desktop.window.page.sent).toEqual([{ channel: "settings-updated", payload }]);
  desktop.window.destroy();
  // The setting is stored even with the window gone; the notice is skipped and a warning logged.
  expect(await save(true)).toMatchObject({ status: "success" });
});

it("changes only the given fields of the active user", async () => {
  const updateUser = vi.fn(async () => null);
  const getActiveUser = vi.fn(async () => ({ id: "anna" }) as User | null);
  start();
  desktop.bind(ServiceTokens.UserService, { updateUser, getActiveUser });
  const save = (data: object) => ask(Channel.SAVE_USER, { data });
  expect(await save({ first_name: "Anna", active: false })).toMatchObject({ status: "success" });
  // The active field was dropped on reading, as it is not among those that SaveUserSchema picks.
  expect(updateUser).toHaveBeenCalledExactlyOnceWith("anna", { first_name: "Anna" });
  expect(await save({ email: 5 })).toMatchObject({ message: "Failed to save user" });
  getActiveUser.mockResolvedValueOnce(null);
  expect(await save({})).toMatchObject({ message: "No active user found" });
  // Still the one call from before: neither the unfit email nor the missing user got as far as an
  // update.
  expect(updateUser).toHaveBeenCalledOnce();
});
