/*
 * Exercises the file API against real temporary folders, looking at three things: what is on the
 * disk, what the bus was told and what the quota tracker counted. Each test makes its own file
 * system through userFiles or tempFileSystem, so none depends on another. Failures in the middle
 * of an operation are brought about by replacing a method of the virtual file system, while checks
 * of the result read the disk directly.
 */
import {
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { describe, expect, it, vi } from "vitest";
import { agentContext, userContext } from "../../database/testing/test-contexts.ts";
import { FileSystemAPI } from "./file-system-api.ts";
import { tempFileSystem } from "./testing/temp-file-system.ts";

/**
 * One mebibyte, 1048576 bytes; ten of them make the 10485760 in the quota message below.
 */
const MIB = 1024 ** 2;

function userFiles(files: Parameters<typeof tempFileSystem>[0] = {}) {
  const fileSystem = tempFileSystem(files);
  // The user may use vault-1 and vault-3. Copies and moves between vaults need both, and other
  // vaults serve as refused ones.
  const user = userContext("vault-1", "vault-3");
  return { ...fileSystem, user, files: new FileSystemAPI(user, fileSystem.infrastructure) };
}

describe("reading and writing", () => {
  // The euro sign takes three bytes in UTF-8, so "a€" is written as 4 bytes and the appended "b"
  // brings the total to 5. The read reports 3, because it measures the length of the string.
  // Write, append, read and list make the 4 operations. The "./" in the first path must be gone
  // from the events.
  it("tells the bus and counts what was done", async () => {
    const { files, user, infrastructure, takeActions } = userFiles();
    await files.writeFile("vault://vault-1/docs/./a.md", "a€");
    await files.appendFile("vault://vault-1/docs/a.md", "b");
    expect(await files.readFile("vault://vault-1/docs/a.md")).toBe("a€b");
    expect(await files.listDirectory("vault://vault-1/docs")).toEqual(["a.md"]);
    expect(infrastructure.quotaTracker.getUsage(user.id)).toMatchObject({ totalBytes: 5, opsLastMinute: 4 });
    await files.deleteFile("vault://vault-1/docs/a.md");
    expect(infrastructure.quotaTracker.getUsage(user.id)).toMatchObject({ totalBytes: 0 });

    const told = { path: "vault://vault-1/docs/a.md", contextId: user.id, contextType: "user" };
    expect(takeActions()).toEqual([
      { ...told, operation: "write", size: 4 },
      { ...told, operation: "append", size: 1 },
      { ...told, operation: "read", size: 3, cached: false },
      { ...told, operation: "list", path: "vault://vault-1/docs", count: 1 },
      { ...told, operation: "delete", size: 5 },
    ]);
  });

  // The cached text is empty on purpose: a test for truthiness would take it for a miss and go to
  // the disk, where this file doesn't exist.
  it("takes what the cache holds", async () => {
    const { files, infrastructure, takeActions } = userFiles();
    infrastructure.cache.set("vault://vault-1/a.md", "");
    expect(await files.readFile("vault://vault-1/a.md")).toBe("");
    expect(takeActions()).toEqual([expect.objectContaining({ operation: "read", cached: true })]);
  });

  // The first path climbs out of its vault. The second has an ID that merely begins with a
  // permitted one, so comparing prefixes would let it through. The third lies outside the vaults
  // altogether.
  it.each([
    ["vault://vault-1/../../vault-2/a.md", "INVALID_PATH"],
    ["vault://vault-10/a.md", "PERMISSION_DENIED"],
    ["app://a.md", "PERMISSION_DENIED"],
  ])("refuses to change %s", async (path, code) => {
    const { files, events, folder } = userFiles({ "app/a.md": "kept" });
    await expect(files.writeFile(path, "x")).rejects.toMatchObject({ code });
    await expect(files.deleteFile(path)).rejects.toMatchObject({ code });
    await expect(files.move(path, "vault://vault-1/b.md")).rejects.toMatchObject({ code });
    // Refusal has to come before any effect: no event is told, and no folder for a vault has
    // appeared beside the seeded one.
    expect(events).toEqual([]);
    expect(readdirSync(folder)).toEqual(["app"]);
  });

  it("holds writes to the actor's quotas", async () => {
    const { infrastructure } = tempFileSystem({ "app/agents/agent-1/a.md": "" });
    const agent = agentContext("sandboxed");
    const files = new FileSystemAPI(agent, infrastructure);
    const write = (size: number) => files.writeBuffer("app://agents/agent-1/b", new Uint8Array(size));
    // Exactly the limit is still allowed; one byte more is refused.
    await write(10 * MIB);
    await expect(write(10 * MIB + 1)).rejects.toThrow(
      "File size 10485761 bytes exceeds limit of 10485760 bytes",
    );
    // Booked with the tracker directly, which spares writing the data. Together with the first
    // write it makes 200 MiB, or 209715200 bytes, so that a single further byte is too much.
    infrastructure.quotaTracker.recordWrite(agent.id, 190 * MIB);
    await expect(write(1)).rejects.toThrow(
      "Total storage 209715201 bytes would exceed limit of 209715200 bytes",
    );
    infrastructure.quotaTracker.recordDelete(agent.id, 190 * MIB);
    // Counting starts at 3 for what was recorded so far: the first write and the two direct
    // bookings. The refused writes were never recorded. The 97 reads bring the count to 100, and
    // the next write is refused although there is storage for it again.
    for (let reads = 3; reads < 100; reads += 1) await files.readFile("app://agents/agent-1/a.md");
    await expect(write(1)).rejects.toThrow("Operations per minute 100 exceeds limit of 100");
  });
});

describe("copying", () => {
  // These bytes are not valid UTF-8, so a copy that went through a string would come out
  // different.
  const image = new Uint8Array([0xff, 0xd8, 0x00, 0x80]);

  it("keeps every byte, and the destination when it fails", async () => {
    const { files, folder, takeActions } = userFiles({ "vault-1/a.jpg": image, "vault-1/b.jpg": "old" });
    // The source is looked up before the destination is opened, so a missing one must leave the
    // old content alone.
    await expect(files.copy("vault://vault-1/missing", "vault://vault-1/b.jpg")).rejects.toMatchObject({
      code: "NOT_FOUND",
    });
    expect(readFileSync(join(folder, "vault-1/b.jpg"), "utf8")).toBe("old");
    takeActions();
    await files.copy("vault://vault-1/a.jpg", "vault://vault-1/b.jpg");
    // Copying a file onto itself must not empty it, which the next read confirms.
    await files.copy("vault://vault-1/a.jpg", "vault://vault-1/a.jpg");
    expect(await files.readBuffer("vault://vault-1/a.jpg")).toEqual(Buffer.from(image));
    expect(await files.readBuffer("vault://vault-1/b.jpg")).toEqual(Buffer.from(image));
    // Only the events of the first copy are looked at; the copy onto itself adds its own after
    // them.
    expect(takeActions().slice(0, 3)).toMatchObject([
      { operation: "read", path: "vault://vault-1/a.jpg", size: 4 },
      { operation: "write", path: "vault://vault-1/b.jpg", size: 4 },
      { operation: "copy", path: "vault://vault-1/a.jpg", to: "vault://vault-1/b.jpg", size: 4 },
    ]);
  });

  it("passes over what the destination has, unless it may be overwritten", async () => {
    const { files, folder } = userFiles({
      "vault-1/a.md": "new",
      "vault-1/docs/b.jpg": image,
      "vault-3/copy/a.md": "old",
    });
    const copyAll = (overwrite?: boolean) =>
      files.copyDirectory("vault://vault-1", "vault://vault-3/copy/", { overwrite });
    // The existing a.md is passed over, so only the 4 bytes of the image count.
    expect(await copyAll()).toEqual({ filesCopied: 1, totalSize: 4 });
    expect(readFileSync(join(folder, "vault-3/copy/a.md"), "utf8")).toBe("old");
    // Now both are copied: 3 bytes of "new" and 4 of the image make 7.
    expect(await copyAll(true)).toEqual({ filesCopied: 2, totalSize: 7 });
    expect(readFileSync(join(folder, "vault-3/copy/a.md"), "utf8")).toBe("new");
    expect(new Uint8Array(readFileSync(join(folder, "vault-3/copy/docs/b.jpg")))).toEqual(image);
  });
});

describe("moving", () => {
  it("takes files and whole folders along, empty ones too", async () => {
    const { files, folder, takeActions } = userFiles({ "vault-1/a.md": "a", "vault-1/docs/deep/b.md": "b" });
    // No file leads to this folder, so it arrives only if folders are created for their own sake.
    mkdirSync(join(folder, "vault-1/docs/empty"));
    await files.move("vault://vault-1/a.md", "vault://vault-3/b.md");
    // A move copies and then deletes, but tells no separate copy operation.
    expect(takeActions().map(({ operation }) => operation)).toEqual(["read", "write", "delete", "move"]);
    // The contents land directly in the destination, not in a folder named docs below it. The b.md
    // already there doesn't clash, since the incoming one lies in deep.
    await files.moveDirectory("vault://vault-1/docs", "vault://vault-3/");
    expect(readdirSync(join(folder, "vault-1"))).toEqual([]);
    expect(readdirSync(join(folder, "vault-3"), { recursive: true }).sort()).toEqual([
      "b.md",
      "deep",
      "deep/b.md",
      "empty",
    ]);
    // Committed transactions leave nothing behind.
    expect(readdirSync(join(folder, "transactions"))).toEqual([]);
  });

  // A hard link stands for what another letter case is where case does not count: a second name of the same file.
  it("never moves anything into itself", async () => {
    const { files, folder } = userFiles({ "vault-1/docs/a.md": "only copy" });
    linkSync(join(folder, "vault-1/docs/a.md"), join(folder, "vault-1/docs/A.md"));
    // Gives the folder a second path, so that comparing path strings alone would not notice the
    // same place.
    symlinkSync(join(folder, "vault-1/docs"), join(folder, "vault-1/link"));
    const refusal = { code: "INVALID_PATH", message: expect.stringContaining("into itself") };
    const docs = "vault://vault-1/docs";
    // The same file under four paths: as it is, with a dot segment, by its second name and through
    // the linked folder.
    for (const to of [`${docs}/a.md`, `${docs}/./a.md`, `${docs}/A.md`, "vault://vault-1/link/a.md"]) {
      await expect(files.move(`${docs}/a.md`, to)).rejects.toMatchObject(refusal);
    }
    // Destinations that don't exist yet count too. Moving docs to a new folder below itself would
    // delete the copies together with the source.
    for (const to of [docs, `${docs}/`, `${docs}/new/deeper`, "vault://vault-1/link/new"]) {
      await expect(files.moveDirectory(docs, to)).rejects.toMatchObject(refusal);
    }
    expect(readdirSync(join(folder, "vault-1/docs"))).toEqual(["A.md", "a.md"]);
    expect(readFileSync(join(folder, "vault-1/docs/a.md"), "utf8")).toBe("only copy");
  });

  it("keeps the source when the destination has another file, or a mere link, in the place of one of its files", async () => {
    const { files, folder } = userFiles({
      "vault-1/docs/a.md": "a",
      "vault-1/docs/b.md": "mine",
      "vault-3/b.md": "theirs",
    });
    // Both folders have a b.md with different text. Which is the right one can't be told, so the
    // move is refused.
    await expect(files.moveDirectory("vault://vault-1/docs", "vault://vault-3")).rejects.toMatchObject({
      code: "ALREADY_EXISTS",
      path: "vault://vault-3/b.md",
    });
    expect(readdirSync(join(folder, "vault-1/docs"))).toEqual(["a.md", "b.md"]);
    // The file a.md had no rival, yet it wasn't copied either: conflicts are looked for before the
    // first change.
    expect(readdirSync(join(folder, "vault-3"))).toEqual(["b.md"]);

    mkdirSync(join(folder, "vault-1/new"));
    // Read through the link, the content is of course the same. If that counted as already copied,
    // the source would be deleted and the link would point to nothing.
    symlinkSync(join(folder, "vault-1/docs/a.md"), join(folder, "vault-1/new/a.md"));
    await expect(files.moveDirectory("vault://vault-1/docs", "vault://vault-1/new")).rejects.toMatchObject({
      code: "ALREADY_EXISTS",
    });
    expect(readFileSync(join(folder, "vault-1/docs/a.md"), "utf8")).toBe("a");
  });

  it("goes on where an earlier attempt failed", async () => {
    const { files, folder, infrastructure } = userFiles({
      "vault-1/docs/a.md": "a",
      "vault-1/docs/b.md": "b",
    });
    // Bound before the spy takes its place, since the replacement would otherwise call itself.
    const write = infrastructure.vfs.write.bind(infrastructure.vfs);
    const writing = vi.spyOn(infrastructure.vfs, "write").mockImplementation(async (path, ...written) => {
      if (path.endsWith("b.md")) throw new Error("The disk is full");
      await write(path, ...written);
    });
    const moveDocs = () => files.moveDirectory("vault://vault-1/docs", "vault://vault-3/docs");
    await expect(moveDocs()).rejects.toThrow("The disk is full");
    // The source is still whole, while the copy of a.md stays at the destination for the next
    // attempt.
    expect(readdirSync(join(folder, "vault-1/docs"))).toEqual(["a.md", "b.md"]);
    expect(readdirSync(join(folder, "vault-3/docs"))).toEqual(["a.md"]);
    writing.mockRestore();
    // This time a.md is found with the same content and left alone, b.md is copied, and only then
    // does the source go.
    await moveDocs();
    expect(readdirSync(join(folder, "vault-1"))).toEqual([]);
    expect(readdirSync(join(folder, "vault-3/docs"))).toEqual(["a.md", "b.md"]);
  });

  it("keeps what changes or comes while it is moved", async () => {
    const { files, folder, infrastructure } = userFiles({
      "vault-1/docs/a.md": "a",
      "vault-1/up/up/a.md": "b",
    });
    const write = infrastructure.vfs.write.bind(infrastructure.vfs);
    // Changes the source right after each write, which is after its content was copied and before
    // the move looks at it again. The size goes from 1 to 5 bytes, so the change shows even if the
    // clock is coarse.
    vi.spyOn(infrastructure.vfs, "write").mockImplementation(async (...written) => {
      await write(...written);
      writeFileSync(join(folder, "vault-1/docs/a.md"), "newer");
    });
    const refusal = { code: "CHANGED_MEANWHILE" };
    await expect(files.move("vault://vault-1/docs/a.md", "vault://vault-3/a.md")).rejects.toMatchObject(
      refusal,
    );
    // Puts back the short text, so that the second move starts from a file that has yet to change.
    writeFileSync(join(folder, "vault-1/docs/a.md"), "a");
    const moved = files.moveDirectory("vault://vault-1/docs", "vault://vault-3/docs");
    await expect(moved).rejects.toMatchObject(refusal);
    expect(readFileSync(join(folder, "vault-1/docs/a.md"), "utf8")).toBe("newer");
    // The copy of the inner folder lands in the outer one, which is about to go.
    await expect(files.moveDirectory("vault://vault-1/up", "vault://vault-1")).rejects.toMatchObject(refusal);
    expect(readFileSync(join(folder, "vault-1/up/a.md"), "utf8")).toBe("b");
  });
});

describe("verified removal of a folder", () => {
  const path = "vault://vault-1/docs";

  // The second call finds nothing to remove. That is a success too, with 0 attempts and
  // existedBefore false. The retry policy is the one that applies when the caller gives none.
  it("succeeds when the folder is gone", async () => {
    const { files, folder, takeActions } = userFiles({ "vault-1/docs/a.md": "" });
    const retryPolicy = { maxRetries: 5, retryDelay: 100 };
    const gone = { path, success: true, verifiedAbsent: true, retryPolicy };
    expect(await files.deleteDirectoryVerified(path)).toEqual({ ...gone, existedBefore: true, attempts: 1 });
    expect(existsSync(join(folder, "vault-1/docs"))).toBe(false);
    expect(await files.deleteDirectoryVerified(path)).toEqual({ ...gone, existedBefore: false, attempts: 0 });
    expect(takeActions()).toMatchObject([
      { operation: "rmdirVerified", path, success: true, attempts: 1, remainingEntryCount: 0 },
      { operation: "rmdirVerified", path, success: true, attempts: 0 },
    ]);
  });

  it("tells what is left, and nowhere the path when another is to be told", async () => {
    const { files, events, infrastructure } = userFiles({ "vault-1/docs/a.md": "", "vault-1/docs/b.md": "" });
    // Reports success without removing anything, which only a look at the folder afterwards can
    // reveal.
    const removal = vi.spyOn(infrastructure.vfs, "rmdir").mockResolvedValue();
    // Two files are left, but the limit of 1 lets only the first be named.
    const result = await files.deleteDirectoryVerified(path, { remainingEntryLimit: 1 });
    expect(result).toMatchObject({ success: false, attempts: 1, remainingEntries: ["a.md"] });
    expect(result.error).toMatchObject({ stage: "remaining-target", name: "DirectoryStillPresentError" });

    // Empties the array in place, so that the checks below see only the second removal.
    events.length = 0;
    // The error's own message holds the path. It must not reach the result or the events, where
    // only name and code are told.
    removal.mockRejectedValue(Object.assign(new Error(`busy: ${path}`), { code: "EBUSY" }));
    const options = { eventPath: "a datastore", remainingEntryLimit: 0 };
    const failed = await files.deleteDirectoryVerified(path, options);
    expect(failed.error).toEqual({ stage: "delete", name: "Error", message: "Error (EBUSY)" });
    // With a limit of 0 the property is absent rather than an empty list.
    expect(failed).not.toHaveProperty("remainingEntries");
    expect(events.map(({ data }) => data)).toMatchObject([
      { path: "a datastore", error: "Error (EBUSY)" },
      { path: "a datastore", failureStage: "delete" },
    ]);
    expect(JSON.stringify(events)).not.toContain(path);
  });
});

// Covers both ends: the callback's value comes back after a commit, and its error comes back
// unchanged after a rollback. The folder for transactions is empty after either.
it("a transaction passes the callback's failure on and leaves no backups", async () => {
  const { files, folder } = userFiles({ "vault-1/a.md": "a" });
  expect(await files.transaction((inside) => inside.readFile("vault://vault-1/a.md"))).toBe("a");
  await expect(files.transaction((inside) => inside.readFile("vault://vault-1/b.md"))).rejects.toMatchObject({
    code: "NOT_FOUND",
  });
  expect(readdirSync(join(folder, "transactions"))).toEqual([]);
});

// The user has no right to vault-9, yet the calls succeed, because they only take the path apart
// and read nothing.
it("a vault path is taken apart into what stays true when the vault moves", async () => {
  const { files } = userFiles();
  expect(await files.getVaultIdFromPath("vault://vault-9/docs/a.md")).toBe("vault-9");
  expect(await files.getRelativePathFromVault("vault://vault-9/docs/a.md")).toBe("/docs/a.md");
  expect(await files.getRelativePathFromVault("vault://vault-9")).toBe("/");
  await expect(files.getVaultIdFromPath("app://a.md")).rejects.toThrow(
    "getVaultIdFromPath() only works with vault:// paths. Got: app://",
  );
  await expect(files.getRelativePathFromVault("app://a.md")).rejects.toMatchObject({ code: "INVALID_PATH" });
});
