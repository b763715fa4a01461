import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  existsSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { describe, expect, it } from "vitest";
import { mapConcurrently } from "../../libs/map-concurrently.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { AtomicOperations } from "./atomic-operations.ts";
import { replaceContent } from "./replace-content.ts";

describe("AtomicOperations", () => {
  it("leaves the old or the new content whole when its process is killed", { timeout: 60_000 }, async () => {
    const size = 300_000;
    const script = join(import.meta.dirname, "testing/endless-writer.ts");
    const folders = Array.from({ length: 10 }, () => tempFolder());
    await mapConcurrently(folders, 5, async (folder) => {
      const files = Array.from({ length: 12 }, (_, index) => join(folder, `${index}.json`));
      const child = spawn(process.execPath, [script, String(size), ...files], {
        stdio: ["ignore", "pipe", "inherit"],
      });
      await once(child.stdout, "data");
      await wait(Math.random() * 30);
      child.kill("SIGKILL");
      await once(child, "exit");

      for (const file of files) {
        const content = readFileSync(file, "utf8");
        expect(content.length).toBe(size);
        expect(content).toBe(content.charAt(0).repeat(size));
      }
    });
  });

  it("replaces the whole content and keeps names of every kind", async () => {
    const folder = tempFolder();
    const names = ["C# 100%25 ?.json", "Überweisung 写真.json", `${"я".repeat(125)}.json`];
    for (const name of names) {
      writeFileSync(join(folder, name), "a long old content");
      await AtomicOperations.atomicWrite(join(folder, name), "neu");
      expect(readFileSync(join(folder, name), "utf8")).toBe("neu");
    }
    expect(readdirSync(folder).toSorted()).toEqual(names.toSorted());
  });

  it("writes bytes as they are, with the mode asked for", async () => {
    const file = join(tempFolder(), "a.bin");
    const bytes = Uint8Array.of(0xff, 0, 0xc3, 0x28);
    await AtomicOperations.atomicWriteBuffer(file, bytes, { mode: 0o400 });
    expect(readFileSync(file)).toEqual(Buffer.from(bytes));
    expect(statSync(file).mode & 0o777).toBe(0o400);
  });

  it("leaves the target and no other file when a step fails", async () => {
    const folder = tempFolder();
    const file = join(folder, "a.json");
    const { atomicWrite } = AtomicOperations;
    await atomicWrite(file, "old");
    await expect(atomicWrite(file, "new", { checkBeforeWrite: async () => false })).rejects.toThrow(
      "Pre-write check failed",
    );
    await expect(atomicWrite(file, "", { verify: true })).rejects.toThrow("Write verification failed");
    await expect(atomicWrite(join(folder, "missing/a.json"), "new")).rejects.toMatchObject({
      code: "ENOENT",
    });
    await expect(atomicWrite(folder, "new")).rejects.toMatchObject({ syscall: "rename" });
    expect(readFileSync(file, "utf8")).toBe("old");
    expect(readdirSync(folder)).toEqual(["a.json"]);
  });

  it("notices a change during a read", async () => {
    const file = join(tempFolder(), "a.json");
    writeFileSync(file, "x".repeat(20_000_000));
    const refusal = expect(AtomicOperations.atomicRead(file)).rejects.toThrow(
      "File modified during read (TOCTOU detected)",
    );
    await writeFile(file, "short");
    await refusal;
    expect(await AtomicOperations.atomicRead(file)).toBe("short");
  });
});

describe("new content for a user's file", () => {
  it("keeps the links that lead to the file and its mode", async () => {
    const folder = tempFolder();
    const file = join(folder, "notes.md");
    const link = join(folder, "link.md");
    writeFileSync(file, "old");
    chmodSync(file, 0o640);
    symlinkSync("notes.md", link);
    await replaceContent(link, (path) => writeFile(path, "new"));
    expect(readFileSync(file, "utf8")).toBe("new");
    expect(statSync(file).mode & 0o777).toBe(0o640);
    expect(readdirSync(folder)).toHaveLength(2);
  });

  it.skipIf(process.platform === "win32")("never puts a file in the place of a device", async () => {
    await replaceContent("/dev/null", (path) => writeFile(path, "gone"));
    expect(statSync("/dev/null").isCharacterDevice()).toBe(true);
    expect(existsSync("/dev/null")).toBe(true);
  });
});
