import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";

/** A path in one line. Where there is too little room, its end stays. */
export const FolderPath = ({ path }: { path: string }) => (
  <span dir="rtl" title={path} className="block min-w-0 truncate text-left">
    <bdi dir="ltr">{path}</bdi>
  </span>
);

/** Where a vault's files are. The path of a folder that Kestrune made itself tells nobody anything. */
export function VaultPlace({ vault: { id, dataPath } }: { vault: Pick<VaultInfo, "id" | "dataPath"> }) {
  const isOwn = new RegExp(`[/\\\\]vaults-data[/\\\\]${id}$`).test(dataPath);
  return isOwn ? <span title={dataPath}>Kestrune’s own folder</span> : <FolderPath path={dataPath} />;
}
