/** Backups are called "backup-", the graph's name and the time. */
export function extractGraphName(path: string): string {
  const fileName = path.replace(/^.*[/\\]/s, "");
  const name = fileName
    .replace(/\.(?:edn|csv|msgpack)$/i, "")
    .replace(/^backup-/, "")
    .replace(/-\d{4}(?:-\d{2}){5}$/, "");
  return name || "Unknown Graph";
}
