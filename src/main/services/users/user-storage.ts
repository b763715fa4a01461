/*
 * Keeps users as rows of the actors database and their pictures as files, with the row naming the
 * current photo and the user's folder also holding earlier ones. Input is checked against the
 * schemas before it reaches SQL or a path, and most operations on users run through one wrapper
 * that logs a failure and passes it on. A new photo is written to disk first, then entered in the
 * row, and only then are old files thinned out. Chosen pictures wait in a separate folder, which a
 * timer sweeps between `initialize` and `close`.
 */
import { createHash, randomUUID } from "node:crypto";
import { z } from "zod";
import type { LogAttributes, NamedLogger } from "../../core/logging/named-logger.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { writeWithoutStalling } from "../../database/write-without-stalling.ts";
import type { FileSystemAPI } from "../../filesystem/api/file-system-api.ts";
import { checkInput, InvalidInputError } from "./check-input.ts";
import {
  EmailSchema,
  type NewUser,
  NewUserSchema,
  type User,
  UserIdSchema,
  type UserUpdate,
  UserUpdateSchema,
} from "./user.ts";
import type { UserServiceConfig } from "./user-service-config.ts";

export interface SavedProfileImages {
  /** Virtual paths. */
  readonly profilePath: string;
  readonly thumbnailPath: string;
  /** Addresses that a window can load. */
  readonly profileUrl: string;
  readonly thumbnailUrl: string;
}

export interface ProfileImagePaths {
  readonly profilePath: string | null;
  readonly thumbnailPath: string | null;
}

/**
 * SQLite returns the two flags as numbers; `toUser` turns them into booleans before a row leaves
 * this module.
 */
type UserRow = Omit<User, "onboarded" | "active"> & { readonly onboarded: number; readonly active: number };

const PROFILES_FOLDER = "app://config/profiles";
const UPLOADS_FOLDER = "app://config/temp/profile-uploads";
/**
 * Matches the names that `saveToTemp` makes, so the two must change together. Being anchored at
 * both ends and without separators, it lets no path into another folder through.
 */
const UPLOAD_NAME = /^temp_[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.[a-z0-9]{1,10}$/i;

/**
 * Decides both which types are accepted and which extension the file gets, as the schema below
 * takes its values from these keys.
 */
const EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ["image/jpeg", "jpg"],
  ["image/png", "png"],
  ["image/webp", "webp"],
]);
const ImageTypeSchema = z.enum([...EXTENSIONS.keys()], "Only JPEG, PNG and WebP pictures can be stored");
/**
 * "jpg" passes and ".jpg" does not. The same range stands in `UPLOAD_NAME`; a wider one here would
 * create uploads that `isUpload` does not recognise.
 */
const ExtensionSchema = z
  .string()
  .regex(/^[a-z0-9]{1,10}$/i, "The file name needs an extension of 1 to 10 letters or digits");

/** Columns that null clears. */
const IMAGE_COLUMNS = ["profile_image_path", "thumbnail_image_path", "profile_image_mime_type"];

/** Keeps the users, their photos, and pictures that were chosen but are not stored yet. */
export class UserStorage {
  readonly #dbApi: DatabaseAPI;
  readonly #fsApi: FileSystemAPI;
  readonly #config: UserServiceConfig["storage"];
  readonly #logger: NamedLogger;
  #tempCleanupInterval: NodeJS.Timeout | undefined;

  constructor(dbApi: DatabaseAPI, fsApi: FileSystemAPI, config: UserServiceConfig, logger: NamedLogger) {
    this.#dbApi = dbApi;
    this.#fsApi = fsApi;
    this.#config = config.storage;
    this.#logger = logger;
  }

  async initialize(): Promise<void> {
    // The first sweep comes after one full retention period, not at once. A file can therefore
    // outlive the period: with 60,000 ms, one that is 59,000 ms old at a sweep stays until the
    // next, when it is 119,000 ms old. Only the latest handle is kept, so call this once before
    // `close`.
    this.#tempCleanupInterval = setInterval(() => this.cleanupTempFiles(), this.#config.tempRetention);
  }

  async close(): Promise<void> {
    // Clearing an undefined handle does nothing, so closing works without `initialize` and also a
    // second time.
    clearInterval(this.#tempCleanupInterval);
    this.#tempCleanupInterval = undefined;
  }

  /** The new user is the active one, so there must be no other. */
  createUser(user: NewUser): Promise<User> {
    return this.#orLog("createUser", { userId: user.id }, async () => {
      const { id, email, first_name, last_name, display_name } = checkInput(NewUserSchema, user);
      // Read once, so that both times of a new row are equal.
      const now = Date.now();
      const row = await this.#write((actors) =>
        actors.get<UserRow>(
          `INSERT INTO users (id, email, first_name, last_name, display_name,
             onboarded, onboarding_step, created_at, updated_at, active)
           VALUES (?, ?, ?, ?, ?, 0, 0, ?, ?, 1) RETURNING *`,
          id,
          email,
          first_name ?? null,
          last_name ?? null,
          display_name ?? null,
          now,
          now,
        ),
      );
      // An INSERT with RETURNING either gives the row or throws, for example when a unique
      // constraint fails, so the row is there.
      return toUser(row!);
    });
  }

  /** Finds the user only while active, like the next method. */
  getUserById(userId: string): Promise<User | null> {
    return this.#orLog("getUserById", { userId }, () => {
      const id = checkInput(UserIdSchema, userId);
      return orNull(this.#actors.get<UserRow>("SELECT * FROM users WHERE id = ? AND active = 1", id));
    });
  }

  getUserByEmail(email: string): Promise<User | null> {
    return this.#orLog("getUserByEmail", { email }, () => {
      const address = checkInput(EmailSchema, email);
      return orNull(this.#actors.get<UserRow>("SELECT * FROM users WHERE email = ? AND active = 1", address));
    });
  }

  getActiveUser(): Promise<User | null> {
    // No id or limit is needed, because at most one user is active.
    return this.#orLog("getActiveUser", {}, () =>
      orNull(this.#actors.get<UserRow>("SELECT * FROM users WHERE active = 1")),
    );
  }

  /** That of the active user. */
  getOwnAddress(): string | undefined {
    // Unlike the other lookups this one is synchronous and does not go through `#orLog`, so a
    // database error reaches the caller directly and unlogged. Undefined means that nobody is
    // active.
    return this.#actors.get<Pick<UserRow, "email">>("SELECT email FROM users WHERE active = 1")?.email;
  }

  /** Null when there is no such user. Inactive users can be changed too. */
  updateUser(userId: string, update: UserUpdate): Promise<User | null> {
    return this.#orLog("updateUser", { userId }, async () => {
      const id = checkInput(UserIdSchema, userId);
      const columns = columnsToSet(checkInput(UserUpdateSchema, update));
      const { compose } = this.#actors;
      // The time of the change is set after the given columns, so the statement has something to
      // set even when the update is empty. An unknown id matches no row, which becomes null.
      const query = compose
        .updateTable("users")
        .set({ ...columns, updated_at: Date.now() })
        .where("id", "=", id)
        .returningAll();
      return orNull(await this.#write((actors) => actors.get<UserRow>(query)));
    });
  }

  /** Makes the user inactive; nothing is removed. False when there is no such user. */
  deleteUser(userId: string): Promise<boolean> {
    return this.#orLog("deleteUser", { userId }, () => {
      const id = checkInput(UserIdSchema, userId);
      // The condition does not ask whether the user is active, so repeating the call gives true
      // again and renews the time of the change.
      const sql = "UPDATE users SET active = 0, updated_at = ? WHERE id = ?";
      return this.#write((actors) => actors.run(sql, Date.now(), id).changes > 0);
    });
  }

  /** Makes these pictures the user's photo. The earlier ones stay, up to a limit. */
  saveProfileImages(
    userId: string,
    profile: Uint8Array,
    thumbnail: Uint8Array,
    mimeType: string,
  ): Promise<SavedProfileImages> {
    return this.#orLog("saveProfileImages", { userId, mimeType }, async () => {
      // The id becomes a folder name, so it is checked before any path is built.
      const folder = this.getUserDirectoryUri(checkInput(UserIdSchema, userId));
      // The check comes before the lookup, so a type without an extension is refused and
      // "undefined" never ends up in a file name.
      const extension = EXTENSIONS.get(checkInput(ImageTypeSchema, mimeType));
      if (profile.length === 0 || thumbnail.length === 0) {
        throw new InvalidInputError("Profile and thumbnail buffers cannot be empty");
      }
      // The name comes from the content: saving the same picture again overwrites its file instead
      // of adding one, and a different picture normally leaves the earlier file alone.
      const profilePath = `${folder}/profile_${generateFileHash(profile)}.${extension}`;
      const thumbnailPath = `${folder}/thumb_${generateFileHash(thumbnail)}.${extension}`;
      await this.#fsApi.createDirectory(folder, { recursive: true });
      await this.#fsApi.writeBuffer(profilePath, profile);
      await this.#fsApi.writeBuffer(thumbnailPath, thumbnail);
      // The row changes only after both files are written, so a failed write leaves it pointing to
      // the previous photo.
      const user = await this.updateUser(userId, {
        profile_image_path: profilePath,
        thumbnail_image_path: thumbnailPath,
        profile_image_mime_type: mimeType,
      });
      if (!user) throw new Error(`User not found: ${userId}`);
      // Comes after the row names the new files. A failure in here is logged and not thrown, so it
      // does not undo or fail the save.
      await this.cleanOldProfileImages(userId, profilePath, thumbnailPath);
      return {
        profilePath,
        thumbnailPath,
        profileUrl: await this.pathToWindowUrl(profilePath),
        thumbnailUrl: await this.pathToWindowUrl(thumbnailPath),
      };
    });
  }

  /** Deletes the current photo. Earlier ones stay. */
  async deleteProfileImages(userId: string): Promise<void> {
    // Finds active users only, so for an inactive one nothing is deleted.
    const user = await this.getUserById(userId);
    if (!user) return;
    if (user.profile_image_path) await this.removeFile(user.profile_image_path);
    if (user.thumbnail_image_path) await this.removeFile(user.thumbnail_image_path);
    // Null is a real value for these three columns; `columnsToSet` would drop it for others.
    await this.updateUser(userId, {
      profile_image_path: null,
      thumbnail_image_path: null,
      profile_image_mime_type: null,
    });
  }

  /** Deletes all photos but the current one. */
  async deleteEarlierProfileImages(userId: string): Promise<void> {
    const folder = this.getUserDirectoryUri(checkInput(UserIdSchema, userId));
    if (!(await this.#fsApi.exists(folder))) return;
    const current = Object.values(await this.getProfileImagePaths(userId));
    for (const name of await this.#fsApi.listDirectory(folder)) {
      const path = `${folder}/${name}`;
      // Files with other prefixes are left alone. Whole virtual paths are compared, so they must
      // be built here just as in `saveProfileImages`.
      if (/^(profile|thumb)_/.test(name) && !current.includes(path)) await this.removeFile(path);
    }
  }

  async getProfileImagePaths(userId: string): Promise<ProfileImagePaths> {
    // Without an active user of this id, or without a photo, both paths are null.
    const user = await this.getUserById(userId);
    return {
      profilePath: user?.profile_image_path || null,
      thumbnailPath: user?.thumbnail_image_path || null,
    };
  }

  /** Deletes the oldest photos beyond the limit, but never the two named ones. */
  async cleanOldProfileImages(userId: string, profilePath: string, thumbnailPath: string): Promise<void> {
    try {
      const folder = this.getUserDirectoryUri(userId);
      if (!(await this.#fsApi.exists(folder))) return;
      const names = await this.#fsApi.listDirectory(folder);
      // Pictures and thumbnails are counted apart: a limit of 2 allows two of each, four files in
      // all.
      for (const prefix of ["profile_", "thumb_"]) {
        const ofKind = names.filter((name) => name.startsWith(prefix));
        for (const path of await this.#getOldestFiles(folder, ofKind, this.#config.maxProfilesPerUser)) {
          // The current photo can be among the oldest by file time. It is then spared and nothing
          // is deleted in its place, so with a limit of 2 and three pictures all three would stay.
          if (path !== profilePath && path !== thumbnailPath) await this.removeFile(path);
        }
      }
    } catch (error) {
      this.#logger.error("Failed to clean old profile images", { userId, error });
    }
  }

  /** Keeps a picture until it is stored as a photo or grows old. */
  async saveToTemp(bytes: Uint8Array, extension: string): Promise<string> {
    if (bytes.length === 0) throw new InvalidInputError("Buffer cannot be empty");
    // A random name keeps uploads of the same picture apart. The extension is checked before
    // anything is created, and it cannot contain a dot or a separator.
    const path = `${UPLOADS_FOLDER}/temp_${randomUUID()}.${checkInput(ExtensionSchema, extension)}`;
    await this.#fsApi.createDirectory(UPLOADS_FOLDER, { recursive: true });
    await this.#fsApi.writeBuffer(path, bytes);
    return path;
  }

  /** Whether the path names a picture that `saveToTemp` keeps. */
  async isUpload(path: string): Promise<boolean> {
    // The slash at the end matters: without it, a sibling folder whose name merely begins the same
    // would pass the first test. The disk is asked only when the name fits.
    const folder = `${UPLOADS_FOLDER}/`;
    return path.startsWith(folder) && UPLOAD_NAME.test(path.slice(folder.length)) && this.fileExists(path);
  }

  async cleanupTempFiles(): Promise<void> {
    // The interval does not look at the promise, so errors have to end here. If one file cannot be
    // deleted, `#removeIfOld` logs it and the loop goes on; an error in listing or reading times
    // ends this sweep, and the next one tries again.
    try {
      if (!(await this.#fsApi.exists(UPLOADS_FOLDER))) return;
      const now = Date.now();
      for (const name of await this.#fsApi.listDirectory(UPLOADS_FOLDER)) {
        await this.#removeIfOld(`${UPLOADS_FOLDER}/${name}`, now);
      }
    } catch (error) {
      this.#logger.error("Failed to cleanup temp files", { error });
    }
  }

  fileExists(path: string): Promise<boolean> {
    return this.#fsApi.exists(path);
  }

  readFile(path: string): Promise<Uint8Array> {
    return this.#fsApi.readBuffer(path);
  }

  async removeFile(path: string): Promise<void> {
    // A file that is already gone counts as removed, so a row may name a missing picture without
    // making its deletion fail.
    if (await this.#fsApi.exists(path)) await this.#fsApi.deleteFile(path);
  }

  pathToWindowUrl(path: string): Promise<string> {
    return this.#fsApi.toWindowUrl(path);
  }

  getUserDirectoryUri(userId: string): string {
    // The id goes in as it is. One with a separator would lead to another folder, so check it with
    // `UserIdSchema` first, as `saveProfileImages` does.
    return `${PROFILES_FOLDER}/${userId}`;
  }

  getTempDirectoryUri(): string {
    return UPLOADS_FOLDER;
  }

  get #actors(): QueryConnection {
    // Asked for at each use, so no connection is held in a field.
    return this.#dbApi.get("actors.db");
  }

  #write<Result>(work: (actors: QueryConnection) => Result): Promise<Result> {
    return writeWithoutStalling(() => this.#actors, work);
  }

  async #getOldestFiles(folder: string, names: readonly string[], keep: number): Promise<string[]> {
    // Within the limit there is nothing to give back, and no file times need to be read.
    if (names.length <= keep) return [];
    const files = await Promise.all(
      names.map(async (name) => {
        const path = `${folder}/${name}`;
        return { path, modified: (await this.#fsApi.stat(path)).modified };
      }),
    );
    // Newest first, then everything after the first `keep`. With times 30, 10 and 20 and a limit
    // of 2, the order is 30, 20, 10 and only the file of 10 is returned.
    return files
      .sort((one, other) => other.modified - one.modified)
      .slice(keep)
      .map(({ path }) => path);
  }

  async #removeIfOld(path: string, now: number): Promise<void> {
    // The file may have gone since the folder was listed.
    if (!(await this.#fsApi.exists(path))) return;
    const ageMs = now - (await this.#fsApi.stat(path)).modified;
    // A file exactly as old as the retention stays: at 60,000 ms, an age of 60,000 is kept and
    // 60,001 is deleted. A time in the future gives a negative age and is kept too.
    if (ageMs <= this.#config.tempRetention) return;
    try {
      await this.#fsApi.deleteFile(path);
      this.#logger.debug("Cleaned up temp file", { path, ageMs });
    } catch (error) {
      this.#logger.warn("Failed to delete temp file", { path, error });
    }
  }

  async #orLog<Result>(
    operation: string,
    details: LogAttributes,
    work: () => Result | Promise<Result>,
  ): Promise<Result> {
    try {
      // The `await` is needed: without it a rejected promise would leave without passing the
      // catch. Since `work` is called inside, a synchronous throw, as from a failed check, is
      // logged as well and becomes a rejection. Nested operations log twice, such as `updateUser`
      // within `saveProfileImages`.
      return await work();
    } catch (error) {
      this.#logger.error(`[UserStorage] ${operation} - Failed`, { ...details, error });
      throw error;
    }
  }
}

function orNull(row: UserRow | undefined): User | null {
  return row ? toUser(row) : null;
}

function toUser(row: UserRow): User {
  return { ...row, onboarded: row.onboarded !== 0, active: row.active !== 0 };
}

/**
 * Undefined means not given, and null counts only for the image columns. So a null `last_name`, a
 * null `profile_image_path` and `onboarded: true` leave just the null path and `onboarded: 1`.
 */
function columnsToSet(update: UserUpdate): Record<string, unknown> {
  const given = Object.entries(update).filter(
    ([column, value]) => value !== undefined && (value !== null || IMAGE_COLUMNS.includes(column)),
  );
  // SQLite has no booleans.
  return Object.fromEntries(
    given.map(([column, value]) => [column, typeof value === "boolean" ? Number(value) : value]),
  );
}

/**
 * Eight hex digits of the digest, used only to tell files apart by their content.
 */
function generateFileHash(bytes: Uint8Array): string {
  return createHash("md5").update(bytes).digest("hex").slice(0, 8);
}
