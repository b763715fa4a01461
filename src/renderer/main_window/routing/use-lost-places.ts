import { useEffect } from "react";
import { useCollections } from "../collections/use-collections.ts";
import { useProjects } from "../projects/use-projects.ts";
import { useReadableDatastores } from "../queries/datastores.ts";
import { useVault } from "../queries/vault-context.ts";
import { forgetAddresses } from "./kept-addresses.ts";
import { placeOf } from "./place-of.ts";
import { parseRoute } from "./route.ts";

type Listed = readonly { readonly _id: number }[] | undefined;

/** Forgets what was open in sources, projects and collections that are not in the vault any more. */
export function useLostPlaces(): void {
  useLostPlacesOf("browse", useReadableDatastores().data);
  useLostPlacesOf("projects", useProjects().data);
  useLostPlacesOf("collections", useCollections().data);
}

function useLostPlacesOf(screen: string, listed: Listed): void {
  const { id } = useVault();
  useEffect(() => {
    const places = listed?.map(({ _id }) => `${screen}/${_id}`);
    if (!places) return;
    forgetAddresses(({ vaultId, address }) => {
      // Also where it was opened from a list of all.
      const place = placeOf({ ...parseRoute(address), params: {} });
      return vaultId === id && place.startsWith(`${screen}/`) && !places.includes(place);
    });
  }, [id, screen, listed]);
}
