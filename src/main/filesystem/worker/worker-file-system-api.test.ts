/*
 * Checks the rights, the size limit and the moving of files in WorkerFileSystemAPI against real
 * files in a temporary folder. Each test builds its own actor with just the permissions it names,
 * then compares what was thrown with what is on the disk.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import type { ExecutionContextState } from "../../database/context/execution-context-state.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { WorkerFileSystemAPI } from "./worker-file-system-api.ts";

/**
 * Gives an actor two vaults and an app folder. "outside" belongs to none of them, so only a system
 * path or a link leads there. Permissions not passed in are empty, and files may have 4 bytes at
 * most.
 */
function actor(permissions: Partial<ExecutionContextState["capabilities"]["filesystem"]["permissions"]>) {
  const folder = tempFolder();
  for (const name of ["one", "two", "app", "outside"]) mkdirSync(join(folder, name));
  writeFileSync(join(folder, "outside/a.md"), "ä");
  const vaults = ["one", "two"].map((name) => ({ id: `vault-${name}`, name, path: join(folder, name) }));
  const state = {
    environment: { vaults, appDataPath: join(folder, "app") },
    capabilities: {
      filesystem: {
        permissions: { readable: [], writable: [], deletable: [], ...permissions },
        quotas: { maxFileSize: 4 },
      },
    },
  } as unknown as ExecutionContextState;
  return { folder, files: new WorkerFileSystemAPI(state) };
}

it("a worker's actor reads and writes within its rights", async () => {
  const { folder, files } = actor({
    readable: ["vault://vault-gone", "app://"],
    writable: ["vault://vault-one/notes"],
  });
  await files.writeFile("vault://vault-one/notes/new/a.md", "text");
  expect(readFileSync(join(folder, "one/notes/new/a.md"), "utf8")).toBe("text");
  // A folder whose name merely begins like the permitted one, another vault, and a path that
  // climbs out of the permitted folder by "..".
  for (const path of [
    "vault://vault-one/notes2/a.md",
    "vault://vault-two/a.md",
    "vault://vault-one/notes/../a.md",
  ]) {
    await expect(files.writeFile(path, "")).rejects.toThrow(`Permission denied: write on ${path}`);
  }
  // The link lies in the readable app folder, but what counts is where it leads.
  symlinkSync(join(folder, "outside"), join(folder, "app/link"));
  await expect(files.readFile("app://link/a.md")).rejects.toThrow(
    "Permission denied: read on app://link/a.md",
  );
});

it("no file that is written or copied is larger than allowed", async () => {
  const { folder, files } = actor({ readable: ["system:///"], writable: ["vault://vault-one"] });
  // Three characters, but six bytes in UTF-8: the limit counts bytes.
  await expect(files.writeFile("vault://vault-one/a.md", "äää")).rejects.toThrow(
    "File size quota exceeded: 6 bytes exceeds maximum 4 bytes for vault://vault-one/a.md",
  );
  writeFileSync(join(folder, "outside/big.md"), "12345");
  await expect(
    files.copyFileFromUserPath(join(folder, "outside/big.md"), "vault://vault-one/a.md"),
  ).rejects.toThrow("File size quota exceeded: Cannot copy 5 byte file, maximum 4 bytes allowed");
  // Neither refused attempt may leave a file behind.
  expect(existsSync(join(folder, "one/a.md"))).toBe(false);
  // The single "ä" has two bytes and fits.
  await files.copyFileFromUserPath(join(folder, "outside/a.md"), "vault://vault-one/a.md");
  expect(readFileSync(join(folder, "one/a.md"), "utf8")).toBe("ä");
});

it("moving a file needs the right to delete it", async () => {
  const vaults = ["vault://vault-one", "vault://vault-two"];
  // Both vaults may be read and written, so the missing right to delete in the first is the only
  // reason for the refusal.
  const { folder, files } = actor({ readable: vaults, writable: vaults, deletable: ["vault://vault-two"] });
  for (const vault of ["one", "two"]) writeFileSync(join(folder, vault, `${vault}.md`), "");
  await expect(files.moveFile("vault://vault-one/one.md", "vault://vault-two")).rejects.toThrow(
    "Permission denied: delete on vault://vault-one/one.md",
  );
  expect(await files.moveFile("vault://vault-two/two.md", "vault://vault-one")).toMatchObject({
    success: true,
  });
  // The rights suffice here and the file is missing. Such a failure is reported on the console,
  // and the call does not reject.
  const report = vi.spyOn(console, "error").mockReturnValue();
  await files.moveFile("vault://vault-two/gone.md", "vault://vault-one");
  expect(report).toHaveBeenCalledWith(
    "Could not move file from vault://vault-two/gone.md to vault://vault-one:",
    expect.any(Error),
  );
});
