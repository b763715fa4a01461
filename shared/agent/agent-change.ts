import { z } from "zod";

/** By which lists of changes are known to be out of date. */
export const AGENT_CHANGES_ENTITY = "agent-changes";

export type ChangedKind =
  "source" | "project" | "collection" | "entry" | "fact" | "conversation" | "vault" | "file" | "schedule";

/** What was changed, as it is called now. */
export interface ChangedThing {
  readonly kind: ChangedKind;
  /** By which the window finds it. Absent where it is no longer there. */
  readonly id?: string;
  /** Null where nobody knows it any more. */
  readonly name: string | null;
  /** Of an entry. */
  readonly datastoreId?: number;
  readonly rootId?: number;
  /** Of several entries. */
  readonly count?: number;
}

/** Something that an agent or a program outside has changed. */
export interface AgentChange {
  readonly id: number;
  /** Milliseconds since the epoch. */
  readonly time: number;
  readonly actionId: string;
  /** What was done, before "by the assistant": "Renamed". */
  readonly deed?: string;
  /** Whoever made it, if that is still known. */
  readonly actorName: string | null;
  readonly isFromOutside: boolean;
  /** What it was called before, or how it was described. */
  readonly formerName?: string;
  readonly thing?: ChangedThing;
  /** The conversation in which it was asked for, as long as there is one. */
  readonly thread?: { readonly id: string; readonly title: string };
}

export interface AgentChangePage {
  readonly changes: readonly AgentChange[];
  /** Where to go on, if there are more. */
  readonly nextOffset: number | null;
}

const MAX_PAGE = 500;

export const ListChangesRequestSchema = z.object({
  vaultId: z.string().min(1),
  /** Milliseconds since the epoch. */
  since: z.number().optional(),
  /** Only what concerns this source. */
  datastoreId: z.int().optional(),
  limit: z.int().min(1).max(MAX_PAGE).optional(),
  offset: z.int().min(0).optional(),
});
export type ListChangesRequest = z.infer<typeof ListChangesRequestSchema>;
