import type { EnexElement } from "./enex-elements.ts";
import type {
  EnexApplicationData,
  EnexAttachment,
  EnexAttribute,
  EnexNote,
  EnexResourceAttributes,
  EnexResourceFields,
  EnexTask,
} from "./enex-note.ts";

export type EnexResourceDescription = Omit<EnexResourceFields, "hash"> & { readonly alternateData?: string };

type Fields = Record<string, EnexAttribute>;

const NUMBERS = new Set(["latitude", "longitude", "altitude", "reminder-order"]);
const FLAGS = new Set(["attachment", "taskFlag", "repeatAfterCompletion"]);
/** Exports give 0 for what a picture or a recording lacks. */
const EXTENTS = new Set(["width", "height", "duration"]);

export const readTitle = ({ children }: EnexElement): string =>
  readText(children.findLast(({ name }) => name === "title"));

export function readEnexNote(
  { children }: EnexElement,
  attachments: readonly EnexAttachment[] = [],
): EnexNote {
  const textOf = (name: string) => readText(children.findLast((child) => child.name === name));
  const all = (name: string) => children.filter((child) => child.name === name);
  const created = textOf("created");
  const updated = textOf("updated");
  const noteAttributes = children.findLast(({ name }) => name === "note-attributes");
  const tasks = all("task").map(readTask);
  return {
    type: "enexNote",
    data: {
      title: textOf("title"),
      tags: all("tag").map(readText).filter(Boolean),
      ...(created && { created }),
      ...(updated && { updated }),
      ...(noteAttributes && { noteAttributes: readFields(noteAttributes) }),
      ...(tasks.length > 0 && { tasks }),
    },
    children: [
      { type: "enexContent", rawContent: all("content").at(-1)?.text.join("") ?? "", children: [] },
      ...attachments,
    ],
  };
}

function readTask(task: EnexElement): EnexTask {
  const reminders = task.children.flatMap(({ name, children }) => {
    const date = name === "reminder" && readText(children.find((child) => child.name === "reminderDate"));
    return date || [];
  });
  return { ...readFields(task), ...(reminders.length > 0 && { reminders }) };
}

/** All that an export says of an attachment, beside its bytes. */
export function readEnexResource(resource: EnexElement): EnexResourceDescription {
  const element = resource.children.find(({ name }) => name === "resource-attributes");
  const attributes: EnexResourceAttributes | undefined = element && readFields(element);
  const { fileName, attachment } = attributes ?? {};
  return {
    mime: "application/octet-stream",
    ...readFields(resource),
    ...(fileName && { fileName }),
    ...(attachment && { attachment }),
    ...(attributes && { attributes }),
  };
}

/** The elements within this one that hold a text, by their names in camel case. Those that say nothing are left out. */
function readFields({ children }: EnexElement): Fields {
  const fields: Fields = {};
  const applicationData: EnexApplicationData[] = [];
  for (const child of children) {
    const { key } = child.attributes;
    if (child.name === "application-data") {
      if (key) applicationData.push({ key, value: readText(child) });
      continue;
    }
    const value = child.children.length === 0 ? readValue(child.name, readText(child)) : undefined;
    if (value !== undefined) fields[toCamelCase(child.name)] = value;
  }
  return applicationData.length > 0 ? { ...fields, applicationData } : fields;
}

function readValue(name: string, text: string): EnexAttribute {
  if (FLAGS.has(name)) return text === "true" || undefined;
  if (!NUMBERS.has(name) && !EXTENTS.has(name)) return text || undefined;
  const number = Number(text || Number.NaN);
  return Number.isFinite(number) && (number !== 0 || NUMBERS.has(name)) ? number : undefined;
}

const toCamelCase = (name: string): string =>
  name.replace(/-([a-z])/g, (_, letter: string) => letter.toUpperCase());

/** A copy: a mere part of what was read would keep the whole piece of the file in memory, as long as anybody has it. */
export function readText(element: EnexElement | undefined): string {
  return Buffer.from(element?.text.join("").trim() ?? "").toString();
}
