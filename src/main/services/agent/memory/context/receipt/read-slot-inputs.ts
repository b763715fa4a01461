/*
 * Turns the partial reports of the context sources into complete readings, so that later steps
 * need not deal with missing fields. Each reader first tells a source without any input from one
 * that reported something, then fills the gaps. Retrieval and derived facts share one path, which
 * can work out missing counts by checking the owners against the run's authority. Blocks take
 * their defaults from the input alone and need no authority.
 */
import type { ScopeAuthority } from "../../scope/build-scope-authority.ts";
import type { ContextOwner } from "../../scope/find-owner-boundary-violations.ts";
import { isAdmitted } from "../is-admitted.ts";
import {
  type BlockContextSlotInput,
  CollectionContextReason,
  DerivedSelectionReason,
  type DerivedSlotInput,
  NO_FACTS,
  RetrievalSelectionReason,
  type RetrievalSlotInput,
  type SlotInput,
} from "./slot-input.ts";

export interface SlotReading extends SlotInput<string> {
  /**
   * Tells a source that gave no input from one that ran and selected nothing; both have counts of
   * 0.
   */
  readonly isPresent: boolean;
}

export interface DerivedSlotReading extends SlotReading {
  readonly factCounts: DerivedSlotInput["factCounts"];
}

interface AuthorizedRun {
  readonly authority: ScopeAuthority;
  readonly vaultId: string;
}

const ABSENT: SlotReading = {
  isPresent: false,
  selected: 0,
  omitted: 0,
  tokenEstimate: 0,
  owners: [],
  reason: "disabled",
};

export function readRetrievalSlotInput(
  input: Partial<RetrievalSlotInput> | undefined,
  run: AuthorizedRun,
): SlotReading {
  if (!input) return ABSENT;
  // The default stands before the spread, so a reason in the input replaces it.
  return readOwned("retrieval", { reason: RetrievalSelectionReason.NO_HITS, ...input }, run);
}

export function readDerivedSlotInput(
  input: Partial<DerivedSlotInput> | undefined,
  run: AuthorizedRun,
): DerivedSlotReading {
  if (!input) return { ...ABSENT, factCounts: NO_FACTS };
  const { factCounts = NO_FACTS } = input;
  return { ...readOwned("derived", { reason: DerivedSelectionReason.NO_FACTS, ...input }, run), factCounts };
}

/** Blocks that are gone count as left out. */
export function readBlockContextSlotInput(input: Partial<BlockContextSlotInput> | undefined): SlotReading {
  if (!input) return ABSENT;
  // Without a count, each owner stands for one selected item. With omitted 1 and tombstoned 2, the
  // reading reports 3 omitted.
  const { owners = [], selected = owners.length, omitted = 0, tombstoned = 0, tokenEstimate = 0 } = input;
  const { reason = CollectionContextReason.NO_LIVE_BLOCKS } = input;
  return { isPresent: true, selected, omitted: omitted + tombstoned, tokenEstimate, owners, reason };
}

function readOwned(
  type: "retrieval" | "derived",
  { owners = [], tokenEstimate = 0, reason, ...counts }: Partial<SlotInput<string>> & { reason: string },
  run: AuthorizedRun,
): SlotReading {
  const tally = tallyOwnerDecisions(type, owners, run);
  // Reported counts win over the tally, each on its own. Of three owners with one admitted, an
  // input without counts gives selected 1 and omitted 2, while the reading still carries all three
  // owners.
  const { selected = tally.selected, omitted = tally.omitted } = counts;
  return { isPresent: true, selected, omitted, tokenEstimate, owners, reason };
}

function tallyOwnerDecisions(
  type: "retrieval" | "derived",
  owners: readonly ContextOwner[],
  run: AuthorizedRun,
): Pick<SlotReading, "selected" | "omitted"> {
  const selected = owners.filter((owner) => isAdmitted(type, owner, run)).length;
  return { selected, omitted: owners.length - selected };
}
