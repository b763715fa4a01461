/*
 * Makes a block of its own for a reaction that has no message block to be listed in. It is a
 * boundary without a container and is not displayed. The GUID of the target is kept in the uid,
 * the content and the metadata, so the link to the message is not lost.
 */
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { DatasourceSubtypes } from "../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DialogicShapes } from "../../../shared/vocabulary/shapes.ts";
import { convertTimestamp } from "../entities/messages-time.ts";
import { createBlock } from "./create-block.ts";
import type { IMessageReaction } from "./reaction-index.ts";

/** For a reaction on a message that is gone. */
export function buildOrphanReactionBlock(reaction: IMessageReaction, targetGuid: string): PluginBlockOutput {
  // The content names the sender by address. A name, if there is one, is kept only in `original`.
  const { type, associatedMessageType, targetPart, sender, senderName, emoji, removed, timestamp } = reaction;
  const time = convertTimestamp(timestamp);
  // Made from the raw code and time, so the same row gives the same uid in each import, while a
  // like (2001) and its removal (3001) get different ones.
  return createBlock(
    `orphan-reaction:${targetGuid}:${sender}:${associatedMessageType}:${timestamp}`,
    `${type} reaction by ${sender} on ${targetGuid}`,
    {
      ctime: time,
      mtime: time,
      is_boundary: true,
      metadata: {
        entity: { type: EntityType.Reaction, subtype: DatasourceSubtypes.iMessage.reaction },
        shape: DialogicShapes.turn.annotation.inline(),
        original: { associatedMessageType, targetGuid, targetPart, sender, senderName, emoji, removed },
        processed_data: {
          blockType: "reaction",
          datasource: "imessage",
          reaction_orphan: true,
          reactionType: type,
          targetGuid,
        },
        display_metadata: { shouldDisplay: false, blockType: "reaction" },
      },
    },
  );
}
