/**
 * Whether a rule leaves an entry out: "name" anywhere, "*.ending", "folder/**" or "exact/path". A "*" elsewhere matches
 * nothing. What begins with "/" is one place below the chosen folder, whatever signs its name has.
 */
export function matchesPattern(pattern: string, relativePath: string, name: string): boolean {
  if (pattern.startsWith("/")) return relativePath === pattern.slice(1);
  if (!pattern.includes("/") && !pattern.includes("*")) return name === pattern;
  if (pattern.startsWith("*.") && !pattern.includes("/")) return name.endsWith(pattern.slice(1));
  if (pattern.endsWith("/**")) return liesInFolder(pattern.slice(0, -"/**".length), relativePath, name);
  return !pattern.includes("*") && relativePath === pattern;
}

function liesInFolder(folder: string, relativePath: string, name: string): boolean {
  if (name === folder || relativePath === folder || relativePath.startsWith(`${folder}/`)) return true;
  return !folder.includes("/") && relativePath.includes(`/${folder}/`);
}
