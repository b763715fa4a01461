import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { buildAttachmentSourceInventoryItem } from "../../memory/attachments/build-attachment-source-inventory-item.ts";
import { AttachmentProcessor } from "../processing/attachment-processor.ts";
import type { MultiModalImage, ProcessedAttachments } from "../processing/processed-attachments.ts";
import {
  type AttachmentResolutionError,
  attachmentRefLabel,
  formatAttachmentResolutionErrors,
  WHOLE_TURN,
} from "./attachment-resolution-error.ts";
import type { TurnAttachmentInput, TurnAttachmentResolution } from "./turn-attachment-input.ts";
import { TurnAttachments } from "./turn-attachments.ts";

interface ShownAttachments {
  readonly text: string;
  readonly images: readonly MultiModalImage[];
}

const NOTHING: ShownAttachments = { text: "", images: [] };

/**
 * Lets a model read what goes with a message, within what it can take. Single refusals are told to the model; only what
 * the conversation may not read at all fails the message.
 */
export async function resolveTurnAttachments(input: TurnAttachmentInput): Promise<TurnAttachmentResolution> {
  const { attachmentRefs, modelFileCapabilities: capabilities } = input;
  const now = input.now ?? Date.now();
  if (attachmentRefs.length === 0) return { contextMessages: [], errors: [], grants: [], entries: [] };
  if (!capabilities || !(capabilities.maxFilesPerTurn > 0)) return refuseAll(input, now);

  const turn = new TurnAttachments(input, capabilities, now);
  for (const [index, ref] of attachmentRefs.entries()) await turn.add(ref, index);
  const { text, images } = await showOrRevoke(turn, input, capabilities.maxAttachmentTokens);
  const { errors, grants, entries, workspace } = turn;
  const refusedCount = errors.filter(({ referenceIndex }) => referenceIndex !== WHOLE_TURN).length;
  const revokedCount = grants.filter(({ revokedAt }) => revokedAt !== null).length;
  return {
    contextMessages: composeMessages(text, errors),
    ...(images.length > 0 && { userContentParts: images.map(toContentPart) }),
    errors,
    grants,
    entries,
    sourceInventoryItem: buildAttachmentSourceInventoryItem({
      authority: input.scopeAuthority,
      grants,
      now,
      omittedCount: refusedCount + revokedCount,
      tokenEstimate: estimateTokens(text),
      selectionReason: "live-attachment-preparer",
    }),
    ...(workspace && { workspace: { workspaceId: workspace.workspaceId, rootPath: workspace.rootPath } }),
  };
}

async function showOrRevoke(
  turn: TurnAttachments,
  { processor = new AttachmentProcessor(), threadId, vaultId, hasTool }: TurnAttachmentInput,
  maxAttachmentTokens: number,
): Promise<ShownAttachments> {
  if (turn.specs.length === 0) return NOTHING;
  let processed: ProcessedAttachments;
  try {
    processed = await processor.processAttachments(turn.specs, {
      threadId,
      vaultId,
      maxAttachmentTokens,
      hasTool,
    });
  } catch (error) {
    turn.failAsWhole("processor", messageOf(error));
    await turn.revokeResolvedGrants();
    return NOTHING;
  }
  if (processed.tokenCount > maxAttachmentTokens) {
    const message = `Processed attachments exceed ${maxAttachmentTokens} token limit`;
    turn.failAsWhole("processor", message, "too_many_tokens");
    await turn.revokeResolvedGrants();
    return NOTHING;
  }
  for (const warning of processed.metadata?.warnings ?? []) turn.failAsWhole("processor", warning);
  turn.noteShortened(processed.shortened);
  return { text: processed.formattedText, images: processed.multiModalContent ?? [] };
}

function refuseAll(
  { attachmentRefs, scopeAuthority: authority }: TurnAttachmentInput,
  now: number,
): TurnAttachmentResolution {
  const errors = attachmentRefs.map(
    (ref, referenceIndex): AttachmentResolutionError => ({
      code: "unsupported_reference",
      referenceIndex,
      attachmentType: ref.type,
      displayName: attachmentRefLabel(ref),
      message: "Selected model does not accept file attachments",
    }),
  );
  return {
    contextMessages: composeMessages("", errors),
    errors,
    grants: [],
    entries: [],
    sourceInventoryItem: buildAttachmentSourceInventoryItem({
      authority,
      grants: [],
      now,
      omittedCount: errors.length,
      selectionReason: "attachments-rejected",
    }),
  };
}

function composeMessages(
  text: string,
  errors: readonly AttachmentResolutionError[],
): TurnAttachmentResolution["contextMessages"] {
  const contents = [text, errors.length > 0 ? formatAttachmentResolutionErrors(errors) : ""];
  return contents.filter(Boolean).map((content) => ({ role: "user", content }));
}

const toContentPart = ({ mimeType, data }: MultiModalImage) =>
  ({ type: "image", image: `data:${mimeType};base64,${data}` }) as const;
