/*
 * Tests the user service through its request channels and public methods, with a real temporary
 * database and real folders. Only the shell is fake: its request hub lets a test call a channel as
 * the window would, and its dialog answers with what the test has queued. The service is built
 * anew before each test but not started, because the tests of the start need different users in
 * the database. The other groups call start first.
 */
import { existsSync, readdirSync, readFileSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { UserServiceEvent, UserServiceIpcChannel } from "../../../../shared/channels/users.ts";
import type { Shell } from "../../../shell/api/shell.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import type { BusEvent } from "../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { addUser, addVault, tempActorsDatabase } from "../../database/testing/temp-actors-database.ts";
import { FakeRequestHub } from "../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { bindUserInfrastructure } from "./testing/bind-user-infrastructure.ts";
import { UserService } from "./user-service.ts";

/**
 * Ten bytes that the service accepts as image/png. No test decodes the picture, so these are
 * enough.
 */
const PNG = Buffer.from("89504e470d0a1a0a0000", "hex");
const UPLOADS = "config/temp/profile-uploads";

let database: DatabaseAPI;
let appFolder: string;
let pictures: string;
let requests: FakeRequestHub;
let users: UserService;
let events: BusEvent[];
/**
 * Shared by the tests, so it is reset before each one. Otherwise an answer that was queued but not
 * used would reach the next test.
 */
const openDialog = vi.fn();

beforeEach(async () => {
  database = await tempActorsDatabase();
  appFolder = tempFolder();
  pictures = tempFolder();
  requests = new FakeRequestHub();
  events = [];
  openDialog.mockReset();
  // Shell and bindings come before the service, whose constructor already asks for the system's
  // database and file APIs.
  providePlatformShell({ requests, dialogs: { open: openDialog } } as unknown as Shell);
  bindUserInfrastructure(database, appFolder);
  // Not the bus bound with the infrastructure: this one goes to the service alone, so events
  // collects what the service publishes.
  const bus = new CentralEventBus();
  bus.subscribe((event) => events.push(event));
  users = new UserService(OTelLoggerFactory.getLogger("kestrune.services.users"), bus);
});

afterEach(async () => {
  // The service shuts down first, while the shell and the container it works with are still there.
  await users.shutdown();
  providePlatformShell(undefined);
  DIContainer.getInstance().reset();
});

/**
 * Gives anna a vault beforehand, so that initialize finds one and doesn't create another.
 */
async function start(): Promise<void> {
  addUser(database, "anna", true);
  addVault(database, "vault-1", "anna");
  await users.initialize();
}

/** The answer's data, or the code of its refusal. */
async function ask(channel: string, request: object = {}): Promise<unknown> {
  const answer = await requests.invoke(channel, { userId: "default", ...request });
  const { data, error } = answer as { data: unknown; error?: { code: string } };
  return error?.code ?? data;
}

/**
 * Goes the whole way of a choice: writes a real file, queues it as the dialog's next answer and
 * sends the request. The answer counts once, so each call needs its own.
 */
function choose(name: string, content: Uint8Array | string): Promise<unknown> {
  const path = join(pictures, name);
  writeFileSync(path, content);
  openDialog.mockResolvedValueOnce({ canceled: false, filePaths: [path] });
  return ask(UserServiceIpcChannel.SELECT_PROFILE_IMAGE);
}

describe("at the start", () => {
  it("a missing active user is a failure that is announced", async () => {
    // Without the third argument the user exists but isn't active.
    addUser(database, "anna");
    await expect(users.initialize()).rejects.toThrow("No active user found in actors.db.");
    // The event can be published because the base class had started before the search for the user
    // failed.
    expect(events.find(({ type }) => type === UserServiceEvent.SERVICE_ERROR)?.data).toMatchObject({
      context: { action: "initialize" },
    });
  });

  it("a user without a vault gets one, and only one", async () => {
    addUser(database, "anna", true);
    await users.initialize();
    const vaults = () => database.get("actors.db").all<{ id: string }>("SELECT * FROM vaults");
    const [vault] = vaults();
    expect(vault).toMatchObject({ name: "My Vault", owner_id: "anna", active: 0 });
    expect(readdirSync(join(appFolder, "vaults-data"))).toEqual([vault?.id]);
    // The query would throw if the table were missing, so the empty list shows that the vault's
    // database has been set up.
    expect(database.vault(vault!.id).all("SELECT * FROM datastore")).toEqual([]);

    await users.ensureUserHasVault();
    expect(vaults()).toHaveLength(1);
    database.get("actors.db").run("DELETE FROM vaults");
    // With the vaults deleted, two separate checks would both find none and create two. The calls
    // share one check, so one vault results.
    await Promise.all([users.ensureUserHasVault(), users.ensureUserHasVault()]);
    expect(vaults()).toHaveLength(1);
  });
});

describe("a profile photo", () => {
  beforeEach(start);

  it("is chosen, stored, shown and deleted", async () => {
    const chosen = await choose("Me.PNG", PNG);
    // The upper-case ending of Me.PNG comes back as .png in the path of the upload.
    expect(chosen).toMatchObject({
      tempPath: expect.stringMatching(/^app:\/\/config\/temp\/profile-uploads\/temp_.+\.png$/),
      previewDataUrl: `data:image/png;base64,${PNG.toString("base64")}`,
      mimeType: "image/png",
      size: PNG.length,
    });
    const stored = await ask(UserServiceIpcChannel.PROCESS_PROFILE_IMAGE, chosen as object);
    const { profilePath, profileUrl, thumbnailUrl } = stored as Record<string, string>;
    expect(readFileSync(join(appFolder, profilePath!.slice("app://".length)))).toEqual(PNG);
    // Processing uses up the upload, which is why the same request is refused the second time.
    expect(readdirSync(join(appFolder, UPLOADS))).toEqual([]);
    expect(await ask(UserServiceIpcChannel.PROCESS_PROFILE_IMAGE, chosen as object)).toBe(
      "TEMP_FILE_NOT_FOUND",
    );
    expect(await ask(UserServiceIpcChannel.GET_PROFILE_IMAGE)).toEqual({ profileUrl, thumbnailUrl });

    expect(await ask(UserServiceIpcChannel.DELETE_PROFILE_IMAGE)).toEqual({ success: true });
    // The alias "default" has become anna in the path, and no earlier photo is left behind either.
    expect(readdirSync(join(appFolder, "config/profiles/anna"))).toEqual([]);
    expect(await ask(UserServiceIpcChannel.GET_PROFILE_IMAGE)).toEqual({
      profileUrl: null,
      thumbnailUrl: null,
    });
    expect(events.map(({ type }) => type)).toEqual(
      expect.arrayContaining([
        UserServiceEvent.PROFILE_IMAGE_SELECTED,
        UserServiceEvent.PROFILE_IMAGE_PROCESSED,
        UserServiceEvent.PROFILE_IMAGE_DELETED,
      ]),
    );
  });

  // The content decides, not the name: text and a GIF are refused although they are called .png.
  // The last one has valid content but no file extension, so it passes validation and fails when
  // it is to be saved.
  it.each([
    ["notes.png", "text", "IMAGE_VALIDATION_FAILED"],
    ["moving.png", "GIF89a", "IMAGE_VALIDATION_FAILED"],
    ["nameless", PNG, "PROCESSING_ERROR"],
  ])("is refused when it is %s", async (name, content, code) => {
    expect(await choose(name, content)).toBe(code);
    // The folder for uploads is not even created, so nothing was written before the refusal.
    expect(existsSync(join(appFolder, UPLOADS))).toBe(false);
  });

  it("is refused for its size before it is read", async () => {
    const path = join(pictures, "huge.png");
    writeFileSync(path, PNG);
    // More than could be read at all.
    truncateSync(path, 2 ** 40);
    openDialog.mockResolvedValueOnce({ canceled: false, filePaths: [path] });
    // The size comes from the file's metadata: 2 ** 40 bytes divided by 1024 * 1024 are 1048576
    // MB, against a default limit of 10 MB. The hub is called directly because ask would return
    // the code without the message.
    expect(
      await requests.invoke(UserServiceIpcChannel.SELECT_PROFILE_IMAGE, { userId: "anna" }),
    ).toMatchObject({ success: false, error: { message: "File too large: 1048576.00MB (max: 10.00MB)" } });
  });

  it("is not chosen when the dialog is cancelled or fails", async () => {
    openDialog.mockResolvedValueOnce({ canceled: true, filePaths: [] });
    expect(await ask(UserServiceIpcChannel.SELECT_PROFILE_IMAGE)).toBe("USER_SELECT_CANCELLED");
    // A dialog that throws looks like a cancelled one, since showOpenDialogWindow turns the error
    // into null.
    openDialog.mockRejectedValueOnce(new Error("no display"));
    expect(await ask(UserServiceIpcChannel.SELECT_PROFILE_IMAGE)).toBe("USER_SELECT_CANCELLED");
  });

  it("is never taken from elsewhere than the uploads", async () => {
    writeFileSync(join(appFolder, "private.png"), PNG);
    // One path beside the uploads, one that begins in them and climbs out, and one with another
    // scheme.
    for (const tempPath of [
      "app://private.png",
      "app://config/temp/profile-uploads/../../../private.png",
      `system://${appFolder}/private.png`,
    ]) {
      expect(await ask(UserServiceIpcChannel.PROCESS_PROFILE_IMAGE, { tempPath })).toBe(
        "TEMP_FILE_NOT_FOUND",
      );
    }
    // A processed upload is deleted, so a file that is still there was not treated as one.
    expect(existsSync(join(appFolder, "private.png"))).toBe(true);
  });
});

describe("a profile", () => {
  beforeEach(start);

  it("changes only in what the window gives", async () => {
    const user = {
      id: "anna",
      email: "anna@localhost",
      firstName: "Anna",
      lastName: null,
      displayName: null,
    };
    expect(await ask(UserServiceIpcChannel.UPDATE_USER_PROFILE, { firstName: "Anna" })).toEqual({ user });
    // An address without an @ is refused, and the next request shows that the profile has stayed
    // as it was.
    expect(await ask(UserServiceIpcChannel.UPDATE_USER_PROFILE, { email: "anna" })).toBe("UPDATE_ERROR");
    expect(await ask(UserServiceIpcChannel.GET_USER_PROFILE)).toEqual({ user });
  });

  it("of an unknown user is empty and can't be changed", async () => {
    // Reading an unknown user succeeds with null, whereas changing one is refused.
    expect(await ask(UserServiceIpcChannel.GET_USER_PROFILE, { userId: "ben" })).toEqual({ user: null });
    expect(await ask(UserServiceIpcChannel.UPDATE_USER_PROFILE, { userId: "ben" })).toBe("USER_NOT_FOUND");
  });

  it("remembers how far the user has come in the introduction", async () => {
    await users.updateActiveUserOnboarding({ onboarding_step: 2, onboarded: true, onboarded_at: 1234 });
    // The two fields left out keep their values from the first update.
    await users.updateActiveUserOnboarding({ onboarding_step: 3 });
    expect(await users.getActiveUser()).toMatchObject({
      onboarding_step: 3,
      onboarded: true,
      onboarded_at: 1234,
    });
    // With anna gone nobody is active, and the update rejects instead of doing nothing.
    await users.deleteUser("anna");
    await expect(users.updateActiveUserOnboarding({ onboarded: false })).rejects.toThrow(
      "No active user found",
    );
  });
});
