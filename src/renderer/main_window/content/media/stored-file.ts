import { useQuery } from "@tanstack/react-query";
import { DatastoreIpcChannel } from "../../../../../shared/channels/datastore.ts";
import { toPageAddress } from "../../../../../shared/page-address.ts";
import type { ShellTarget } from "../../../../main/services/shell/shell-target.ts";
import { ask } from "../../bridge/ask.ts";
import { useDatastores } from "../../queries/datastores.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useContentScope } from "../content-scope.ts";

export interface StoredFile {
  readonly path: string;
  /** Where the page can load it. */
  readonly address: string;
  /** What the main part opens or shows in its folder. */
  readonly target: ShellTarget;
}

/** The datastore of the content around, once it is known. */
export function useScopeDatastore() {
  const scope = useContentScope();
  return useDatastores().data?.find(({ _id }) => _id === scope?.datastoreId);
}

/** Finds a file of the vault. Its answer is null when the file isn't there. */
export function useStoredFile(resourceUri = "") {
  const vaultId = useContentScope()?.vaultId ?? "";
  const datastoreGuid = useScopeDatastore()?.guid ?? "";
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "stored-file", datastoreGuid, resourceUri],
    enabled: datastoreGuid !== "" && resourceUri !== "",
    queryFn: async (): Promise<StoredFile | null> => {
      const filename = resourceUri.replace(/^res:\/\//, "");
      const found = await ask(DatastoreIpcChannel.RESOLVE_RESOURCE, { vaultId, datastoreGuid, filename });
      if (!found.found) return null;
      return {
        path: found.absolutePath,
        address: toPageAddress(localAddressOf(found.absolutePath)),
        target: { type: "resource", vaultId, datastoreGuid, resourceUri },
      };
    },
  });
}

const localAddressOf = (path: string): string =>
  `kestrune://local/${encodeURI(path).replace(/[?#]/g, encodeURIComponent)}`;
