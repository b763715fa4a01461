import { posix, resolve } from "node:path";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import type { ShellTarget } from "./shell-target.ts";

interface DatastorePlace {
  readonly vaultId: string;
  readonly guid: string;
}

/** The datastore in whose folder a target lies, whichever way it is named. */
export function datastoreOfTarget(
  target: ShellTarget,
  { vaults }: Pick<ExecutionContext, "vaults">,
): DatastorePlace | undefined {
  if (target.type === "physical") {
    const path = toSlashes(resolve(target.path));
    const places = vaults.map(({ id, path: folder }) => {
      const root = `${toSlashes(resolve(folder))}/`;
      return path.startsWith(root) ? placeOf(id, path.slice(root.length)) : undefined;
    });
    return places.find((place) => place !== undefined);
  }
  const { vaultId = "", datastoreGuid } = target;
  if (target.type === "resource") return { vaultId, guid: datastoreGuid };
  const { resourcePath = "" } = target;
  const isWholePath = resourcePath.startsWith("datastores/");
  return placeOf(vaultId, isWholePath ? resourcePath : `datastores/${datastoreGuid}/${resourcePath}`);
}

function placeOf(vaultId: string, pathInVault: string): DatastorePlace | undefined {
  const [folder, guid] = posix.normalize(toSlashes(pathInVault)).split("/");
  return folder?.toLowerCase() === "datastores" && guid ? { vaultId, guid } : undefined;
}

function toSlashes(path: string): string {
  return path.replaceAll("\\", "/");
}
