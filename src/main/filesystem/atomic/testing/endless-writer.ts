// Started by a test as a process of its own, which is killed while it rewrites the file named to it: node
// endless-writer.ts FILE SIZE. Each content is one letter, repeated.
import { writeSync } from "node:fs";
import { flushCompileCache } from "node:module";
import { AtomicOperations } from "../atomic-operations.ts";

const [file = "", size] = process.argv.slice(2);
for (let round = 0; ; round += 1) {
  const letter = String.fromCharCode(97 + (round % 26));
  await AtomicOperations.atomicWrite(file, letter.repeat(Number(size)));
  if (round > 0) continue;
  // A killed process saves nothing at its end, and the next ones start three times as fast with it.
  flushCompileCache();
  writeSync(1, "started");
}
