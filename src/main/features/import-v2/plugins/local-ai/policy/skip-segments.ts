/** Folders and files of programs, which hold nothing that a person wrote. All names are lower case. */
export const SKIP_SEGMENTS: ReadonlySet<string> = new Set([
  ".git",
  "node_modules",
  "__pycache__",
  ".venv",
  "statsig",
  "shell-snapshots",
  "shell_snapshots",
  "file-history",
  "paste-cache",
  "session-env",
]);
