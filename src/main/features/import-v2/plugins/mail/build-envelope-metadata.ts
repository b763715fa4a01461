import type { RecipientNames } from "./mbox/conversion/email-message.ts";

export interface EnvelopeFields extends RecipientNames {
  readonly from?: string | undefined;
  readonly from_name?: string | undefined;
  readonly to: readonly string[];
  readonly cc: readonly string[];
  readonly bcc: readonly string[];
  readonly subject: string;
  readonly timestamp?: string | undefined;
  readonly date?: string | undefined;
}

export interface EmailEnvelope extends EnvelopeFields {
  /** What the body was written in: "html", "text" and the like. */
  readonly bodyFormat: string;
}

/** Who wrote a mail to whom, and when, for the block between the mail and its body. */
export function buildEnvelopeMetadata(fields: EnvelopeFields, bodyFormat: string): EmailEnvelope {
  const { from, from_name, to, cc, bcc, to_names, cc_names, bcc_names, subject, timestamp, date } = fields;
  const people = { from, from_name, to, cc, bcc, to_names, cc_names, bcc_names };
  return { ...people, subject, timestamp, date, bodyFormat };
}
