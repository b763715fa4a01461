import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { TextFile } from "./text-file.ts";

it("forgets what was written in vain, and goes on from there", () => {
  const path = join(tempFolder(), "a.md");
  const file = new TextFile(path);
  file.write("é");
  file.flush();
  file.write("x".repeat(2 << 20));
  file.write("y");
  file.cutBackTo(2);
  file.write("b");
  file.end();
  expect(readFileSync(path, "utf8")).toBe("éb");
  expect(file.size).toBe(3);
});
