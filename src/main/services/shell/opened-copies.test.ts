import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { copyForOthers, deleteEarlierCopies, deleteOpenedCopies } from "./opened-copies.ts";

let vault: string;
let stored: string;

beforeEach(() => {
  vault = tempFolder();
  stored = join(vault, `${"ab".repeat(32)}.docx`);
  writeFileSync(stored, "900 euros");
});

const nameOfCopy = async (name?: string) => basename(await copyForOthers(vault, stored, name));

it("bears the name that people know, as far as every system takes it", async () => {
  expect(await nameOfCopy("Offer.docx")).toBe("Offer.docx");
  expect(await nameOfCopy("Offer")).toBe("Offer.docx");
  expect(await nameOfCopy("../a:b.docx")).toBe("_.-a-b.docx");
  expect(await nameOfCopy("CON.docx")).toBe("_CON.docx");
  expect(await nameOfCopy()).toBe("File.docx");
  const long = await nameOfCopy(`${"契約書".repeat(200)}.docx`);
  expect(long).toMatch(/^[契約書]+\.docx$/);
  expect(Buffer.byteLength(long)).toBeLessThan(140);
});

it("is made again once somebody has written in it, and only then", async () => {
  const open = () => copyForOthers(vault, stored, "Offer.docx");
  const [copy, other] = await Promise.all([open(), open()]);
  expect([other, await open()]).toEqual([copy, copy]);
  chmodSync(copy, 0o600);
  writeFileSync(copy, "500 euros, with a remark");
  expect(readFileSync(await open(), "utf8")).toBe("900 euros");
  expect(readFileSync(copy, "utf8")).toBe("500 euros, with a remark");
});

it("stands beside another file of the same name", async () => {
  const other = join(vault, "cd.docx");
  writeFileSync(other, "1000 euros");
  const copies = [stored, other].map((file) => copyForOthers(vault, file, "Offer.docx"));
  const texts = (await Promise.all(copies)).map((path) => readFileSync(path, "utf8"));
  expect(texts).toEqual(["900 euros", "1000 euros"]);
});

it("goes at the next start, or with all that the vault has given out", async () => {
  const left = join(vault, ".kestrune/opened/earlier/Offer.docx");
  mkdirSync(dirname(left), { recursive: true });
  writeFileSync(left, "", { mode: 0o444 });
  const copy = await copyForOthers(vault, stored);
  await deleteEarlierCopies(vault);
  expect([left, copy].map(existsSync)).toEqual([false, true]);
  await deleteOpenedCopies(vault);
  expect(existsSync(copy)).toBe(false);
  expect(existsSync(await copyForOthers(vault, stored))).toBe(true);
  await deleteEarlierCopies(join(vault, "without any"));
});
