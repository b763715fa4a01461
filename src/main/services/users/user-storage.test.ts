/*
 * Runs the user storage against a temporary actors database and the real file system in a
 * temporary folder, so rows and files are checked together. Each test starts with one active user,
 * "anna", a limit of two photos and a retention of one minute. File times are set by hand wherever
 * age decides the outcome, because files written in quick succession could not be told apart
 * reliably.
 */
import { readdirSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { DIContainer } from "../../core/container/di-container.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { addUser, tempActorsDatabase } from "../../database/testing/temp-actors-database.ts";
import { createSystemFileSystemAPI } from "../../filesystem/api/create-system-file-system-api.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { bindUserInfrastructure } from "./testing/bind-user-infrastructure.ts";
import { DEFAULT_USER_SERVICE_CONFIG } from "./user-service-config.ts";
import { UserStorage } from "./user-storage.ts";

const RETENTION_MS = 60_000;

let appFolder: string;
let storage: UserStorage;

beforeEach(async () => {
  const database = await tempActorsDatabase();
  addUser(database, "anna", true);
  appFolder = tempFolder();
  bindUserInfrastructure(database, appFolder);
  const config = {
    ...DEFAULT_USER_SERVICE_CONFIG,
    storage: { maxProfilesPerUser: 2, tempRetention: RETENTION_MS },
  };
  const logger = OTelLoggerFactory.getLogger("kestrune.services.users");
  storage = new UserStorage(database, createSystemFileSystemAPI(), config, logger);
});

afterEach(async () => {
  // Real time comes back first, so that a test with a fake clock does not pass it on to the next
  // one.
  vi.useRealTimers();
  await storage.close();
  DIContainer.getInstance().reset();
});

/**
 * The two buffers differ, so the picture and its thumbnail get different hashes, while the same
 * text leads to the same file names again.
 */
const save = (userId: string, text: string) =>
  storage.saveProfileImages(userId, Buffer.from(text), Buffer.from(`small ${text}`), "image/jpeg");

it("keeps the newest photos of a user and never deletes the current one", async () => {
  const folder = join(appFolder, "config/profiles/anna");
  for (const [index, text] of ["a", "b", "c"].entries()) {
    await save("anna", text);
    // After each round all files so far get the same time, 0, 1 or 2 seconds after the epoch, so
    // the next save is clearly the newest.
    for (const name of readdirSync(folder)) utimesSync(join(folder, name), index, index);
  }
  // The same bytes give the same names, so this rewrites the files of "c" and the number of photos
  // stays at two.
  const { profilePath, thumbnailPath } = await save("anna", "c");
  const names = readdirSync(folder);
  expect(names.filter((name) => name.startsWith("profile_"))).toHaveLength(2);
  expect(names.filter((name) => name.startsWith("thumb_"))).toHaveLength(2);
  expect(await storage.getProfileImagePaths("anna")).toEqual({ profilePath, thumbnailPath });
  expect(await storage.fileExists(profilePath)).toBe(true);

  await storage.deleteEarlierProfileImages("anna");
  expect(readdirSync(folder)).toHaveLength(2);
  expect(await storage.fileExists(profilePath)).toBe(true);
  await storage.deleteProfileImages("anna");
  expect(readdirSync(folder)).toEqual([]);
});

it("stores no photo for a user that is not there or whose id names another folder", async () => {
  await expect(save("ben", "a")).rejects.toThrow("User not found: ben");
  // An empty id, a parent folder and both kinds of separator are refused by the schema before a
  // path is built from them.
  for (const userId of ["", "..", "../anna", "a\\b"]) {
    await expect(save(userId, "a")).rejects.toThrow("Invalid user ID");
  }
  await expect(
    storage.saveProfileImages("anna", Buffer.from("a"), Buffer.from("a"), "image/gif"),
  ).rejects.toThrow("Only JPEG, PNG and WebP");
});

it("deletes chosen pictures that nobody stored in time", async () => {
  const uploads = join(appFolder, "config/temp/profile-uploads");
  const upload = async (modifiedMs: number) => {
    const path = await storage.saveToTemp(Buffer.from("a"), "jpg");
    // The storage returns a virtual path, so only its last part is used to find the real file.
    // `utimesSync` takes seconds.
    utimesSync(join(uploads, path.split("/").at(-1)!), modifiedMs / 1000, modifiedMs / 1000);
    return path;
  };
  // The cleanup runs 60,000 ms later. By then this file is about 61,000 ms old and goes, while the
  // next one, dated 30,000 ms ahead, is only about 30,000 ms old and stays.
  const old = await upload(Date.now() - 1000);
  const recent = await upload(Date.now() + RETENTION_MS / 2);
  // The clock must be replaced before `initialize`, or the interval would be a real one.
  vi.useFakeTimers({ toFake: ["Date", "setInterval", "clearInterval"] });
  await storage.initialize();
  vi.advanceTimersByTime(RETENTION_MS);
  // Advancing the clock only starts the cleanup; its file operations finish later, so the result
  // is polled.
  await vi.waitFor(async () => expect(await storage.isUpload(old)).toBe(false));
  expect(await storage.isUpload(recent)).toBe(true);
});

it("has one active user at a time, and finds no other", async () => {
  const ben = { id: "ben", email: "ben@example.org" };
  await expect(storage.createUser(ben)).rejects.toThrow("UNIQUE");
  // The second call also gives true, because the row is still there although the user is inactive.
  expect([await storage.deleteUser("anna"), await storage.deleteUser("anna")]).toEqual([true, true]);
  expect(await storage.deleteUser("nobody")).toBe(false);
  expect(await storage.createUser(ben)).toMatchObject({ ...ben, active: true, onboarded: false });
  expect(await storage.getUserById("anna")).toBeNull();
  expect(await storage.updateUser("anna", { last_name: "Berg" })).toMatchObject({ last_name: "Berg" });
  expect(await storage.getUserByEmail("ben@example.org")).toEqual(await storage.getActiveUser());
});
