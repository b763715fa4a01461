import type { PluginBlockOutput } from "../../../../framework/plugin-block-output.ts";
import type { BodyResolver } from "../bodies/body-resolver.ts";
import type { PstRecord } from "../pst-records.ts";
import { buildAttachmentBlock } from "./attachment-block.ts";
import { buildCalendarDetailsBlock, buildCalendarItemBlock } from "./calendar-blocks.ts";
import { buildContactDetails, buildContactItemBlock } from "./contact-blocks.ts";
import { buildEmailBlocks, envelopeUidOf } from "./email-blocks.ts";
import { inWholeDays } from "./in-whole-days.ts";

export interface ItemBlocks {
  /** Below which its text and attachments lie. */
  readonly holder: string;
  readonly blocks: readonly PluginBlockOutput[];
  /** One for each attachment, in their order. */
  readonly attachmentBlocks: readonly PluginBlockOutput[];
}

/** All blocks of a mail, an appointment or a contact. */
export function buildItemBlocks(record: PstRecord, sequence: number, bodies: BodyResolver): ItemBlocks {
  const { holder, blocks, firstAttachment } = buildOwnBlocks(record, sequence, bodies);
  const attachmentBlocks = record.attachments.map((attachment, position) =>
    buildAttachmentBlock(attachment, {
      parentUid: holder,
      parentCategory: record.kind,
      position,
      sequence: firstAttachment + position,
    }),
  );
  return { holder, blocks, attachmentBlocks };
}

function buildOwnBlocks(record: PstRecord, sequence: number, bodies: BodyResolver) {
  const { sourceUid } = record;
  if (record.kind === "email") {
    const appointment = record.appointment && inWholeDays(record.appointment);
    const email = { ...record, ...(appointment && { appointment }) };
    const blocks = buildEmailBlocks(email, bodies.readBody(record), sequence);
    const firstAttachment = blocks.length - 2;
    // Behind the envelope.
    if (appointment) blocks.push(buildCalendarDetailsBlock({ ...record, ...appointment }, 1));
    return { holder: envelopeUidOf(record), blocks, firstAttachment };
  }
  if (record.kind === "calendar") {
    const event = { ...inWholeDays(record), changedDates: record.changedDates.map(inWholeDays) };
    const blocks = [buildCalendarItemBlock(event, sequence), buildCalendarDetailsBlock(event)];
    return { holder: sourceUid, blocks, firstAttachment: 1 };
  }
  const blocks = [buildContactItemBlock(record, sequence), ...buildContactDetails(record)];
  return { holder: sourceUid, blocks, firstAttachment: 0 };
}
