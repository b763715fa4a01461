import { chmodSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { AppStorageAdapter } from "../adapters/app-storage-adapter.ts";
import { AtomicOperations } from "./atomic-operations.ts";

// As on a network share or a FAT stick: files get the rights of the drive, and nobody can change them.
vi.mock("node:fs/promises", async (importOriginal) => {
  const system = await importOriginal<typeof import("node:fs/promises")>();
  const refuse = async () => {
    throw Object.assign(new Error("EPERM: operation not permitted"), { code: "EPERM" });
  };
  const writeFile: typeof system.writeFile = (path, content) => system.writeFile(path, content);
  return { ...system, chmod: refuse, copyFile: refuse, writeFile };
});

it("are written to, unless others could then read what is meant for the owner alone", async () => {
  const folder = tempFolder();
  const file = join(folder, "a.json");
  await AtomicOperations.atomicWrite(file, "old");
  await AtomicOperations.atomicWrite(file, "new", { mode: 0o640 });
  expect(readFileSync(file, "utf8")).toBe("new");
  await expect(AtomicOperations.atomicWrite(file, "secret", { mode: 0o600 })).rejects.toThrow("EPERM");
  expect(readFileSync(file, "utf8")).toBe("new");

  const source = join(tempFolder(), "letter.txt");
  writeFileSync(source, "Dear Ada");
  chmodSync(source, 0o400);
  const drive = new AppStorageAdapter(folder);
  await drive.write("app://letters/copy.txt", { physicalPath: source, length: 8 });
  expect(await drive.read("app://letters/copy.txt")).toBe("Dear Ada");
  expect(readdirSync(folder).toSorted()).toEqual(["a.json", "letters"]);
});
