import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { areFilesNamed, isFromPiece, isNextState } from "../../shared/source-files/earlier-source.ts";
import { isPacked, originalPlaceOf } from "../../shared/source-files/place-of.ts";
import { findReadPlace } from "../followed-place.ts";
import { isRepair } from "../is-repair.ts";
import { giveBackNames } from "../pairing/give-back-names.ts";
import { pairRenamedBlocks } from "../pairing/pair-renamed-blocks.ts";
import { keepLaterStates } from "./keep-later-states.ts";
import { keepMissing } from "./keep-missing.ts";
import { keepUnchangedParts, keepUnreadParts } from "./keep-unread-parts.ts";
import { nameChosenFiles, noteAllFiles } from "./name-chosen-files.ts";
import { listReadFiles, noteUnreadPlace } from "./note-kept.ts";
import { markFromElsewhere } from "./places-of-entries.ts";
import { getReadState, judgeReadState } from "./read-state.ts";
import { decideWhatMayGo, isReadToEnd, showsPresent } from "./what-may-go.ts";

/**
 * Makes of what was read the next state of the vault. Only what a source follows can take something away by itself; all else
 * adds entries, and brings later states of those that are there.
 */
export async function takeFromSource(context: PipelineContext, vault: QueryConnection): Promise<void> {
  await judgeReadState(context, vault);
  const place = findReadPlace(context, vault);
  const isOlderState = getReadState(context)?.isOlder === true;
  keepUnchangedParts(context);
  const mayGo = decideWhatMayGo(context, place);
  const isOwn = place?.isOwn === true && place.isFollowed;
  const isReadWhole = place === undefined || isReadToEnd(context, place);
  const isElsewhere = isOwn && isReadWhole;
  const isPresent = showsPresent(context, place);
  if (!isReadWhole) noteUnreadPlace(context);
  keepUnreadParts(context);
  await nameChosenFiles(context, vault);
  const isOwnFolder = place?.isOwn === true && isFolderOfDocuments(context);
  const isPiece = isPieceInArchive(context);
  // The vault has had all of what is repaired, be it under other names.
  const isKnown = isPiece && isRepair(context);
  const isWhole =
    !isOlderState && (isKnown || mayGo !== "nothing" || (isReadWhole && (isOwn || isOwnFolder)));
  const readFiles = listReadFiles(context, vault);
  pairRenamedBlocks(context, { isWhole, readFiles });
  noteAllFiles(context);
  markFromElsewhere(context, place);
  if (!isPresent) keepLaterStates(context);
  keepMissing(context, { mayGo, place, isElsewhere, isPresent, readFiles });
  // Another browser has names of its own for what both have.
  const isBeside = place?.isOfProgram === true && !place.isOwn;
  if (isOlderState || isPiece || isBeside) giveBackNames(context.tempDb, isOlderState);
}

/** What an archive has only some of goes on where it was, and will be exported from there again. */
const isPieceInArchive = (context: PipelineContext): boolean =>
  isFromPiece(context) &&
  !isNextState(context) &&
  context.input.source.type === "directory" &&
  isPacked(originalPlaceOf(context.input.source.path, context));

/** What is gone from there may have another name now, also where it stays in the vault. An archive may lack it. */
const isFolderOfDocuments = (context: PipelineContext): boolean =>
  areFilesNamed(context) &&
  context.input.source.type === "directory" &&
  context.input.metadata?.originalSourceUri === undefined;
