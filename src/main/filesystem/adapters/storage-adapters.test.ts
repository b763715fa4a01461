/*
 * Runs the vault, app and system adapters against real folders on disk. Each case calls storage()
 * for a fresh set of folders and adapters, so no case sees another's files. What an adapter did is
 * often checked through node:fs as well, since its own answers could agree with each other and
 * still be wrong. Beside the vault lies a second folder with a secret file, which shows whether a
 * path or a link got out.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { describe, expect, it } from "vitest";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { requireFolder } from "../guards/require-folder.ts";
import { AppStorageAdapter } from "./app-storage-adapter.ts";
import { SystemStorageAdapter } from "./system-storage-adapter.ts";
import { VaultStorageAdapter } from "./vault-storage-adapter.ts";

// Runs while the module loads, so before storage() builds the first adapter.
OTelLoggerFactory.setLogLevel("error");

function storage() {
  const folder = tempFolder();
  const vaultFolder = join(folder, "vault");
  // The name begins with the vault's own, so a bare comparison of path beginnings would take
  // "vault-2" for a place inside "vault".
  const outside = join(folder, "vault-2");
  mkdirSync(vaultFolder);
  mkdirSync(outside);
  writeFileSync(join(outside, "secret.md"), "secret");
  const vault = new VaultStorageAdapter({
    // Joins without any check: "../vault-2/secret.md" comes out as a path beside the vault, and
    // refusing it is left to the adapter.
    resolveMany(vaultId, paths) {
      if (vaultId !== "vault-1") throw new Error(`Vault not found: ${vaultId}`);
      return paths.map((path) => join(vaultFolder, path));
    },
    requireFolder: () => requireFolder(vaultFolder),
  });
  return {
    folder,
    vaultFolder,
    outside,
    vault,
    app: new AppStorageAdapter(vaultFolder),
    system: new SystemStorageAdapter(),
  };
}

describe("storage adapters", () => {
  it("keep bytes, text and names as they are", async () => {
    const { vault, vaultFolder } = storage();
    // Not valid UTF-8, so a write that passed through text would change these bytes.
    const bytes = Uint8Array.of(0xff, 0, 0xc3);
    // Handled as URLs, these names would be cut at "#" or "?", or have "%2f" decoded to a slash
    // and "%2e%2e" to the parent folder. Trimming would lose the outer spaces, and "..a" merely
    // begins like a step upwards.
    for (const name of ["C# 50%2f?.md", " Привет 写真 .png", "%2e%2e", "..a"]) {
      const path = `vault://vault-1/neue Ordner/${name}`;
      // The first write also has to create "neue Ordner", which nobody made before.
      await vault.write(path, bytes);
      expect(readFileSync(join(vaultFolder, "neue Ordner", name))).toEqual(Buffer.from(bytes));
      await vault.write(path, "Grüße");
      await vault.append(path, "!");
      expect(await vault.read(path)).toBe("Grüße!");
      // "Grüße!" has six characters, but "ü" and "ß" take two bytes each in UTF-8, which makes 8.
      expect(await vault.stat(path)).toMatchObject({ size: 8, isFile: true, isDirectory: false });
      await vault.delete(path);
    }
    expect(await vault.list("vault://vault-1/neue Ordner")).toEqual([]);
  });

  it("tell missing, existing and filled paths apart", async () => {
    const { app } = storage();
    const path = "app://a";
    // The error carries the virtual path, not the place on disk.
    await expect(app.read(path)).rejects.toMatchObject({
      code: "NOT_FOUND",
      message: "File not found: app://a",
      path,
    });
    await expect(app.delete(path)).rejects.toThrow("File not found: app://a");
    await expect(app.list(path)).rejects.toThrow("Directory not found: app://a");
    await expect(app.rmdir(path)).rejects.toThrow("Directory not found: app://a");
    // With `force`, a missing folder counts as removed; without it, the line before fails.
    await app.rmdir(path, { recursive: true, force: true });
    await app.mkdir(path);
    // A recursive mkdir accepts a folder that is already there, while the plain one below rejects
    // it.
    await app.mkdir(path, { recursive: true });
    await expect(app.mkdir(path)).rejects.toMatchObject({
      code: "ALREADY_EXISTS",
      message: "Directory already exists: app://a",
    });
    // Even an empty folder is kept unless `recursive` is given.
    await expect(app.rmdir(path)).rejects.toMatchObject({ code: "ERR_FS_EISDIR" });
    await app.rmdir(path, { recursive: true });
    expect(await app.exists(path)).toBe(false);
  });

  it("stream files in and out", async () => {
    const { app, vaultFolder } = storage();
    const content = Buffer.alloc(200_000, "0123456789");
    const sink = await app.createWriteStream("app://new/big.bin");
    // Four writes of 50,000 bytes, each awaited before the next so that their order holds.
    for (let start = 0; start < content.length; start += 50_000)
      await sink.write(content.subarray(start, start + 50_000));
    await sink.close();
    const chunks: Uint8Array[] = [];
    for await (const chunk of await app.createReadStream("app://new/big.bin")) chunks.push(chunk);
    expect(Buffer.concat(chunks)).toEqual(content);
    // 64 KiB is the most that one chunk may hold, so the 200,000 bytes arrive in at least four and
    // a large file never has to fit in memory whole.
    expect(Math.max(...chunks.map((chunk) => chunk.length))).toBeLessThanOrEqual(65_536);

    const aborted = await app.createWriteStream("app://part");
    await aborted.write(Buffer.from("begun"));
    await wait(20);
    await aborted.abort("cancelled");
    // Aborting doesn't undo: the bytes already written stay in the file, and later writes fail
    // with the reason given to abort.
    expect(readFileSync(join(vaultFolder, "part"), "utf8")).toBe("begun");
    await expect(aborted.write(Buffer.from("more"))).rejects.toThrow("cancelled");
  });

  it("keep the failure of a read stream for the first pull", async () => {
    const { app } = storage();
    const stream = await app.createReadStream("app://missing");
    // Lets opening the file fail before anyone pulls. A failure that wasn't kept would surface
    // here as an unhandled error instead of reaching the reader.
    await wait(20);
    await expect(stream[Symbol.asyncIterator]().next()).rejects.toMatchObject({ code: "ENOENT" });
  });

  it("serve their own scheme and known vaults only", async () => {
    const { vault, app, system } = storage();
    const wrongScheme = "VaultStorageAdapter can only handle vault:// URIs, got: app://";
    await expect(vault.read("app://a")).rejects.toThrow(wrongScheme);
    // The vault adapter's exists() parses the path before it asks the base class, so a wrong
    // scheme throws, whereas an unknown vault is answered with false.
    await expect(vault.exists("app://a")).rejects.toThrow(wrongScheme);
    await expect(vault.read("vault://vault-9/a")).rejects.toThrow("Vault not found: vault-9");
    expect(await vault.exists("vault://vault-9/a")).toBe(false);
    // The app adapter has no such check up front and answers false for a foreign scheme.
    expect(await app.exists("vault://vault-1")).toBe(false);
    expect(await system.getPhysicalPath("system://etc/hosts")).toBe("/etc/hosts");
  });

  it("refuse every way out of a vault and say which it was", async () => {
    const { vault, app, vaultFolder, outside } = storage();
    symlinkSync(outside, join(vaultFolder, "folder-link"));
    // The target doesn't exist yet, so writing through this link would create new.md outside the
    // vault.
    symlinkSync(join(outside, "new.md"), join(vaultFolder, "dangling"));
    for (const [name, rule] of [
      ["../vault-2/secret.md", ""],
      ["folder-link/secret.md", " through a link"],
    ]) {
      const path = `vault://vault-1/${name}`;
      const refusal = `Path escapes vault${rule}: ${path}`;
      await expect(vault.read(path)).rejects.toMatchObject({ code: "INVALID_PATH", message: refusal });
      await expect(vault.write(path, "")).rejects.toThrow(refusal);
      await expect(vault.getPhysicalPath(path)).rejects.toThrow(refusal);
      await expect(vault.delete(path)).rejects.toThrow(refusal);
      // exists() tells no reason; a refused path looks like a missing one.
      expect(await vault.exists(path)).toBe(false);
    }
    await expect(app.read("app://../vault-2/secret.md")).rejects.toThrow(
      "Path escapes app root: app://../vault-2/secret.md",
    );
    await expect(vault.write("vault://vault-1/dangling", "")).rejects.toThrow("through a link");
    // The trailing slash means the folder behind the link, not the link itself, so this would
    // empty the outside folder.
    await expect(vault.rmdir("vault://vault-1/folder-link/", { recursive: true })).rejects.toThrow(
      "through a link",
    );
    expect(existsSync(join(outside, "new.md"))).toBe(false);
    expect(readFileSync(join(outside, "secret.md"), "utf8")).toBe("secret");
  });

  it("change nothing while the vault's folder is missing", async () => {
    const { vault, vaultFolder } = storage();
    rmSync(vaultFolder, { recursive: true });
    const path = "vault://vault-1/link-previews/a.png";
    const refusal = `The vault's folder is no longer there: ${vaultFolder}.`;
    await expect(vault.write(path, "")).rejects.toThrow(refusal);
    await expect(vault.append(path, "")).rejects.toThrow(refusal);
    await expect(vault.delete(path)).rejects.toThrow(refusal);
    await expect(vault.createWriteStream(path)).rejects.toThrow(refusal);
    // A recursive mkdir of the root would otherwise bring the missing folder back as an empty one.
    await expect(vault.mkdir("vault://vault-1/", { recursive: true })).rejects.toThrow(refusal);
    await expect(vault.mkdir("vault://vault-1/")).rejects.toThrow(refusal);
    expect(existsSync(vaultFolder)).toBe(false);
  });

  it("describe and remove a link that leads out without following it", async () => {
    const { vault, vaultFolder, outside } = storage();
    symlinkSync(outside, join(vaultFolder, "link"));
    // Neither flag is set, because the link is described instead of its target.
    expect(await vault.stat("vault://vault-1/link")).toMatchObject({ isFile: false, isDirectory: false });
    // Without a trailing slash the link itself is meant, so removing it is allowed and its target
    // keeps its content.
    await vault.rmdir("vault://vault-1/link", { recursive: true });
    expect(await vault.exists("vault://vault-1/link")).toBe(false);
    expect(existsSync(join(outside, "secret.md"))).toBe(true);
  });

  it("serve a vault whose folder is itself a link", async () => {
    const { folder, outside } = storage();
    symlinkSync(outside, join(folder, "moved"));
    // Links have to be followed for the root as well as for the file. Were only the file's
    // followed, secret.md would seem to lie outside.
    const app = new AppStorageAdapter(join(folder, "moved"));
    expect(await app.read("app://secret.md")).toBe("secret");
    expect(await app.stat("app:///")).toMatchObject({ isDirectory: true });
  });

  it.skipIf(process.platform === "win32")("keep the system's folders closed, through links too", async () => {
    const { system, folder } = storage();
    symlinkSync("/etc", join(folder, "link"));
    const refusal = "SECURITY VIOLATION: write operation blocked on critical system path: /etc";
    // The first path names /etc openly; the second reaches it through the link and is caught only
    // once links are followed.
    for (const path of ["system:///etc/kestrune-test/a", `system://${folder}/link/kestrune-test/a`]) {
      await expect(system.write(path, "")).rejects.toThrow(refusal);
      await expect(system.mkdir(path, { recursive: true })).rejects.toThrow(refusal);
    }
    expect(existsSync("/etc/kestrune-test")).toBe(false);
    await expect(system.rmdir(`system://${folder}/link/`, { recursive: true })).rejects.toThrow(
      "delete operation blocked",
    );
    // Removes just the link, which lies in the temporary folder and so isn't protected.
    await system.rmdir(`system://${folder}/link`);
    expect(statSync("/etc").isDirectory()).toBe(true);
    // Only changes are blocked; looking at /etc stays possible.
    expect(await system.exists("system:///etc")).toBe(true);
    await expect(system.read("system://C:/x")).rejects.toThrow(
      "System paths must be absolute: system://C:/x",
    );
  });
});
