interface ParsedPath {
  readonly root: string;
  readonly segments: readonly string[];
}

/**
 * Whether a path is one of the allowed entries or lies below one. Whole segments count: "vault-12" does not
 * lie in "vault-1". Both virtual and physical paths may be asked about.
 */
export function isPathPermitted(path: string, allowedEntries: readonly string[]): boolean {
  const wanted = parse(path);
  if (!wanted) return false;
  return allowedEntries.some((entry) => {
    const allowed = parse(entry);
    return (
      allowed?.root === wanted.root &&
      allowed.segments.every((segment, index) => segment === wanted.segments[index])
    );
  });
}

// A vault's id belongs to the root, so that no ".." leads from one vault into another.
const ROOT = /^(?:vault:\/\/[^/]*|[a-z]{2,}:\/\/|[a-z]:|\/)?/i;

function parse(path: string): ParsedPath | undefined {
  const slashed = path.replaceAll("\\", "/");
  const root = ROOT.exec(slashed)![0];
  const segments: string[] = [];
  for (const segment of slashed.slice(root.length).split("/")) {
    if (segment === "" || segment === ".") continue;
    if (segment !== "..") segments.push(segment);
    else if (segments.pop() === undefined) return undefined;
  }
  return { root, segments };
}
