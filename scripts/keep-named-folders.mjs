// For Knip, which always looks at everything: keeps what it has found in the named folders.
import { relative } from "node:path";
import { createFolderFilter } from "./named-folders.mjs";

export default function keepNamedFolders({ cwd, issues, counters, tagHints, preprocessorOptions, ...rest }) {
  const isNamed = createFolderFilter(JSON.parse(preprocessorOptions));
  const isElsewhere = ({ filePath }) => !isNamed(relative(cwd, filePath).replaceAll("\\", "/"));
  for (const [kind, files] of Object.entries(issues)) {
    for (const [file, found] of Object.entries(files)) {
      if (!isElsewhere(Object.values(found)[0])) continue;
      counters[kind] -= Object.keys(found).length;
      delete files[file];
    }
  }
  const keptHints = new Set([...tagHints].filter((hint) => !isElsewhere(hint)));
  return { ...rest, cwd, issues, counters, tagHints: keptHints };
}
