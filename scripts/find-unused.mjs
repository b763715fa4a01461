// Fails when nothing in the application uses a file, an export, a package or a member of a class. Tests don't count. Of
// some folders only, if they are named.
import { join } from "node:path";
import { createFolderFilter } from "./named-folders.mjs";
import { runTool } from "./run-tool.mjs";
import { checkUncalledMembers, KEPT_MEMBERS } from "./uncalled-members.mjs";

const folders = process.argv.slice(2);
/**
 * Knip gets the folders as a JSON string, since keep-named-folders.mjs parses its options with
 * JSON.parse. Without folders no preprocessor is passed, and whatever Knip finds is reported.
 */
const filter = ["--preprocessor", join(import.meta.dirname, "keep-named-folders.mjs")];
const { status } = runTool("knip", [
  "--production",
  "--cache",
  "--no-progress",
  "--treat-tag-hints-as-errors",
  ...(folders.length > 0 ? [...filter, "--preprocessor-options", JSON.stringify(folders)] : []),
]);
// Knip exits with 1 when it has found issues. Another failure, such as a broken configuration,
// gets no advice here but still fails the script at its end.
if (status === 1) {
  console.error(`
Nothing in the application uses what is listed here; tests don't count.
- If it should be in use, call it where the application begins to need it.
- If it is left over, delete it with its tests. Packages go with "npm uninstall".
- If it has to stay without a caller, say above it what for: behind "@uncalled", or for a whole file at its head, which
  is then entered in knip.config.ts.
- If a tag is listed, the export is in use, and its "@uncalled" has to go.`);
}

/**
 * This runs even after Knip has failed, so that one run shows both lists. "." lets every file
 * through the filter.
 */
const { missing, outdated } = checkUncalledMembers(createFolderFilter(folders.length > 0 ? folders : ["."]));
if (missing.length > 0) {
  console.error(`${list("Uncalled members of classes", missing)}

Nothing in the application names these members; tests don't count.
- If it should be in use, call it where the application begins to need it.
- If it is left over, delete it with its tests.
- If it has to stay without a caller, since it belongs to what its class promises, enter it in
  ${KEPT_MEMBERS}.`);
}
if (outdated.length > 0) {
  console.error(`${list("Members that are no longer uncalled", outdated)}

Take them off ${KEPT_MEMBERS}: the application names them now, or they are gone.`);
}
// A status of null, as when Knip was killed by a signal, also differs from 0 and so counts as
// failure.
process.exit(status !== 0 || missing.length > 0 || outdated.length > 0 ? 1 : 0);

/** As Knip shows what it has found. */
function list(title, members) {
  // Each member is a pair of id and file, so ["Store.load", "src/main/store.ts"] becomes
  // "Store.load  src/main/store.ts".
  return [`\n${title} (${members.length})`, ...members.map((each) => each.join("  "))].join("\n");
}
