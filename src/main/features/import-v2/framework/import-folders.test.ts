import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { ImportFolders } from "./import-folders.ts";

const OTHER_VOLUME = "/dev/shm";

it("gives each import a folder that only the user can open, and removes it with all that it holds", async () => {
  const tempDir = join(tempFolder(), "imports");
  const vaultPath = tempFolder();
  const folders = new ImportFolders(tempDir);
  const [first, second] = await Promise.all(["a", "b"].map((id) => folders.create(id, vaultPath)));
  expect(readdirSync(tempDir)).toHaveLength(2);
  for (const folder of [tempDir, first!, second!]) expect(statSync(folder).mode & 0o777).toBe(0o700);

  writeFileSync(join(first!, "letter.txt"), "Private");
  await folders.remove("a");
  expect([first!, second!].map((folder) => existsSync(folder))).toEqual([false, true]);
});

it.skipIf(!existsSync(OTHER_VOLUME))("keeps the folder on the volume of the vault", async () => {
  const vaultPath = mkdtempSync(join(OTHER_VOLUME, "vault-"));
  onTestFinished(() => rmSync(vaultPath, { recursive: true }));
  const folders = new ImportFolders(tempFolder());
  const folder = await folders.create("a", vaultPath);
  expect(statSync(folder).dev).toBe(statSync(vaultPath).dev);
  expect(statSync(folder).mode & 0o777).toBe(0o700);
  await folders.remove("a");
  expect(readdirSync(join(vaultPath, ".import-staging"))).toEqual([]);
});

it("removes what killed imports have left, and nothing else", async () => {
  const tempDir = tempFolder();
  const vaultPath = tempFolder();
  const staging = join(vaultPath, ".import-staging");
  const { pid } = spawnSync(process.execPath, ["--version"]);
  const others = ["datastore", `import-of-other-program.${process.ppid}`];
  for (const parent of [tempDir, staging]) {
    for (const name of [...others, `import-killed.${pid}`]) {
      mkdirSync(join(parent, name, "unpacked"), { recursive: true });
    }
  }
  const folders = new ImportFolders(tempDir);
  await folders.removeLeftovers([vaultPath]);
  const running = await folders.create("running", vaultPath);
  await folders.removeLeftovers([vaultPath]);
  expect(existsSync(running)).toBe(true);
  await folders.remove("running");
  expect([readdirSync(tempDir), readdirSync(staging)]).toEqual([others, others]);
});
