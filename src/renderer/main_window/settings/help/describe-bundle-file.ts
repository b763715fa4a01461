/**
 * Turns the name of a file in a support bundle into words for a person. Known names come from the
 * table, "logs/main.log" becomes "Log main.log", and a name that fits neither is shown as it is.
 */
const DESCRIPTIONS: Readonly<Record<string, string>> = {
  "screenshot.png": "Picture of this window",
  "system-info.json": "This computer and the version of Kestrune",
  "manifest.json": "List of the files",
  "vault-metadata.json": "Name, place and size of the vault",
  "db-diagnostics.json": "State of the vault’s database",
  "settings-snapshot.json": "Your settings, without keys and passwords",
  "import-history.json": "Latest imports",
  "recent-operations.json": "What Kestrune has done lately",
  "lancedb-selftest.json": "Test of the search by meaning",
  "error-summary.json": "Latest errors and warnings",
};

/** What a file of a support bundle tells about. */
export const describeBundleFile = (name: string): string =>
  DESCRIPTIONS[name] ?? name.replace(/^logs\//, "Log ");
