// Fails when nothing in the application uses a file, an export or a package. Tests don't count. Of some folders only, if
// they are named.
import { join } from "node:path";
import { runTool } from "./run-tool.mjs";

const folders = process.argv.slice(2);
const filter = ["--preprocessor", join(import.meta.dirname, "keep-named-folders.mjs")];
const { status } = runTool("knip", [
  "--production",
  "--cache",
  "--no-progress",
  "--treat-tag-hints-as-errors",
  ...(folders.length > 0 ? [...filter, "--preprocessor-options", JSON.stringify(folders)] : []),
]);
if (status === 1) {
  console.error(`
Nothing in the application uses what is listed here; tests don't count.
- If it should be in use, call it where the application begins to need it.
- If it is left over, delete it with its tests. Packages go with "npm uninstall".
- If it has to stay without a caller, say above it what for: behind "@uncalled", or for a whole file at its head, which
  is then entered in knip.config.ts.
- If a tag is listed, the export is in use, and its "@uncalled" has to go.`);
}
process.exit(status ?? 1);
