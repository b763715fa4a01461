/** Names what it is, and says what to do already. */
const BEING_EXPORTED = /(The source )?“[^”]*” is being exported\. .*? cancel it\./;

const REASONS: readonly (readonly [RegExp, string])[] = [
  [/import-running/, "an import is still running. Wait for its end, or cancel it."],
  [/export-running/, "a regular export is still running. Wait for its end, or cancel it."],
  [
    /unowned-or-relocated-path/,
    "a vault’s files are in a folder that you chose yourself. Delete that vault under Vaults first.",
  ],
  [/^Select All stopped/, "kept, because the vaults could not be deleted."],
  [/locked|EBUSY|EPERM|EACCES/, "another program uses the files. Close it and try again."],
];

/** Why a kind of data is still there. */
export const explainClearingFailure = (error = "nobody knows why."): string =>
  BEING_EXPORTED.exec(error)?.[0] ?? REASONS.find(([pattern]) => pattern.test(error))?.[1] ?? error;
