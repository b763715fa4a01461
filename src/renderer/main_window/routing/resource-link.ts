/** What an address of our scheme names: `kestrune://vault/<vaultId>/block/42`, `kestrune://block/uid/a1`. */
export interface ResourceLink {
  /** The active vault where there is none. */
  readonly vaultId?: string;
  /** "block", "datastore", "datasource", "collection" … */
  readonly type: string;
  readonly by: "id" | "uid" | "guid";
  readonly id: string;
}

export function parseResourceLink(uri: string): ResourceLink | null {
  const [first, ...rest] = uri
    .replace(/^kestrune:\/+/i, "")
    .replace(/[?#].*$/, "")
    .split("/")
    .filter(Boolean)
    .map(decode);
  const isOfVault = first === "vault";
  const [vaultId, ...parts] = isOfVault ? rest : [undefined, first, ...rest];
  const [type, ...name] = parts;
  const by = name.length > 1 && (name[0] === "uid" || name[0] === "guid") ? name[0] : "id";
  const id = name[by === "id" ? 0 : 1];
  return type && id ? { vaultId, type, by, id } : null;
}

function decode(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}
