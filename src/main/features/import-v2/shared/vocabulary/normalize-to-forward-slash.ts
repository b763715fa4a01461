export function normalizeToForwardSlash(path: string): string {
  return path.replaceAll("\\", "/");
}
