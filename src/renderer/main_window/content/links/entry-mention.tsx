import { useQuery } from "@tanstack/react-query";
import { createContext, type ReactNode, use } from "react";
import type { CitedEntry } from "../../../../../shared/agent/list-cited-entries.ts";
import { titleOf } from "../../../../../shared/reading/title-of.ts";
import { findFirst } from "../../queries/find-first.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { openResource } from "../../routing/open-resource.ts";

/** By their handles; undefined where nobody knows them. Give it a value that stays the same object. */
export const CitedEntriesContext = createContext<ReadonlyMap<string, CitedEntry> | undefined>(undefined);

/** Those that a text may lead to when it names them, by their ids; undefined for all. */
export const ReadEntriesContext = createContext<ReadonlySet<string> | undefined>(undefined);

const openEntry = (blockId: string): void => void openResource(`kestrune://block/${blockId}`);

/** The number of a source, which leads to it. */
export function EntryCitation({ handle }: { readonly handle: string }) {
  const entries = use(CitedEntriesContext);
  const entry = entries?.get(handle);
  if (!entry) return <span title={entries && "The assistant has read no such source."}>[{handle}]</span>;
  const { number, blockId, title } = entry;
  if (!blockId) return <span className="content-cited">{number}</span>;
  return (
    <button
      type="button"
      className="content-cited"
      title={title}
      aria-label={`Source ${number}${title ? `: ${title}` : ""}`}
      onClick={() => openEntry(blockId)}
    >
      {number}
    </button>
  );
}

interface EntryMentionProps {
  readonly blockId: string;
  /** Stands for the entry's own title. */
  readonly children?: ReactNode;
}

/** An entry that a text names, which leads to it. */
export function EntryMention({ blockId, children }: EntryMentionProps) {
  const read = use(ReadEntriesContext);
  if (read && !read.has(blockId)) return children ?? `entry ${blockId}`;
  return (
    <button type="button" className="content-mention" onClick={() => openEntry(blockId)}>
      {children ?? <EntryTitle blockId={blockId} />}
    </button>
  );
}

export function EntryTitle({ blockId }: { readonly blockId: string }) {
  const { id: vaultId } = useVault();
  const { data: block, isPending } = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "mention", blockId],
    queryFn: async () =>
      (await findFirst(vaultId, "blocks", [{ field: "_id", operator: "eq", value: Number(blockId) }])) ??
      null,
  });
  if (isPending) return "…";
  return block ? titleOf(block) : "Entry that is gone";
}
