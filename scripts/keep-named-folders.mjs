// For Knip, which always looks at everything: keeps what it has found in the named folders.
import { relative } from "node:path";
import { createFolderFilter } from "./named-folders.mjs";

export default function keepNamedFolders(found) {
  const isNamed = createFolderFilter(JSON.parse(found.preprocessorOptions));
  for (const [kind, files] of Object.entries(found.issues)) {
    for (const [file, issues] of Object.entries(files)) {
      const { filePath } = Object.values(issues)[0];
      if (isNamed(relative(found.cwd, filePath).replaceAll("\\", "/"))) continue;
      found.counters[kind] -= Object.keys(issues).length;
      delete files[file];
    }
  }
  return found;
}
