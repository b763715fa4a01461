import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";

const LIST = join(import.meta.dirname, "../dist/main/loaded-at-start.json");

// Each costs every start some milliseconds. One that the first window doesn't need is imported where it is first used.
it("The start loads these packages and no others", () => {
  expect(JSON.parse(readFileSync(LIST, "utf8")).packages).toEqual([
    "@puppeteer/browsers",
    "better-sqlite3",
    "croner",
    "immer",
    "kysely",
    "piscina",
    "puppeteer-core",
    "sqlite-vec",
    "zod",
  ]);
});
