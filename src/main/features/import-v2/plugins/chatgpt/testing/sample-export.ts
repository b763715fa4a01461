/*
 * Builds ChatGPT export data for tests from the few fields that a test cares about. `rawMessage`
 * supplies the defaults, `message` passes one such message through the real structure check to get
 * its typed form, and `rawConversation` links several into a tree.
 */
import { writeFiles } from "../../../framework/testing/write-files.ts";
import { assertConversationStructure, type ChatGptMessage } from "../export-records.ts";

export interface RawMessage {
  readonly id?: string;
  readonly role?: string;
  readonly name?: string;
  /** A text, or a whole content record. */
  readonly content?: string | Readonly<Record<string, unknown>>;
  readonly metadata?: Readonly<Record<string, unknown>>;
  /**
   * Lets a test set or override other fields, such as `recipient` or `end_turn`, even with values
   * that a real export wouldn't have.
   */
  readonly [field: string]: unknown;
}

const FIRST_TIME = 1_700_000_000;

/** A message as an export holds it. */
export function rawMessage({ role = "assistant", name, content = "", ...fields }: RawMessage) {
  // `fields` is spread last, so it replaces defaults whole: given `metadata` isn't merged with the
  // default. Role, name and content were taken out before, as they belong in nested places.
  return {
    id: "m1",
    author: { role, name: name ?? null, metadata: {} },
    create_time: FIRST_TIME,
    update_time: null,
    content: typeof content === "string" ? { content_type: "text", parts: [content] } : content,
    status: "finished_successfully",
    end_turn: true,
    weight: 1,
    recipient: "all",
    metadata: {},
    ...fields,
  };
}

export function message(fields: RawMessage): ChatGptMessage {
  const mapping = { node: { message: rawMessage(fields), parent: null, children: [] } };
  return assertConversationStructure({ mapping }, 1).mapping!.node!.message!;
}

/** A conversation whose messages follow each other. */
export function rawConversation(id: string, messages: readonly RawMessage[], fields: object = {}) {
  // For the id "c" and two messages this gives the chain root, "c-0", "c-1", with messages "c-m0"
  // and "c-m1" one time unit apart. A message's own id or time wins over these.
  const nodes = messages.map((fields, index) => [
    `${id}-${index}`,
    {
      id: `${id}-${index}`,
      message: rawMessage({ id: `${id}-m${index}`, create_time: FIRST_TIME + index, ...fields }),
      parent: index === 0 ? "root" : `${id}-${index - 1}`,
      children: index === messages.length - 1 ? [] : [`${id}-${index + 1}`],
    },
  ]);
  // Expects at least one message, as the root names the first node as its child in any case.
  const root = { id: "root", message: null, parent: null, children: [`${id}-0`] };
  return {
    id,
    title: `About ${id}`,
    create_time: FIRST_TIME,
    update_time: FIRST_TIME + 60,
    mapping: { root, ...Object.fromEntries(nodes) },
    default_model_slug: "model-1",
    ...fields,
  };
}

export const writeExport = writeFiles;
