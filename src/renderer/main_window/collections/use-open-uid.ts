import { useMemo } from "react";
import { digest } from "../bridge/digest.ts";
import { goTo, useRoute } from "../routing/route.ts";
import { useCollection } from "./use-collections.ts";

/** Those that were opened here: what is taken out of the collection stays open. */
const openedUids = new Map<string, string>();

/** Shows an entry beside the list. */
export function openMember(collectionId: number, uid: string): void {
  const name = digest(uid);
  openedUids.set(name, uid);
  goTo(`/collections/${collectionId}`, { read: name });
}

/** The entry that the address names, as soon as the collection tells which one it is. */
export function useOpenUid(collectionId: number): string | undefined {
  const { read } = useRoute().params;
  const { data } = useCollection(collectionId);
  return useMemo(() => {
    const known = read && openedUids.get(read);
    if (!read || known || !data) return known || undefined;
    const items = [...data.liveItems, ...data.tombstonedItems];
    return items.find(({ blockSourceUid }) => digest(blockSourceUid) === read)?.blockSourceUid ?? read;
  }, [data, read]);
}
