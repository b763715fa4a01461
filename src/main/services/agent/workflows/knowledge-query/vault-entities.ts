import type { SchemaEntity } from "../../schema-registry/schema-description.ts";

const ID = { name: "_id", type: "INTEGER", purpose: "primary key" };
const TIMES = [
  { name: "ctime", type: "INTEGER", purpose: "when it was created, in milliseconds since 1970" },
  { name: "mtime", type: "INTEGER", purpose: "when it was last changed, in milliseconds since 1970" },
];
const text = (name: string, purpose: string, sensitive = false) => ({
  name,
  type: "TEXT",
  purpose,
  ...(sensitive && { sensitive }),
});

/** The tables that questions are about, as a model has to know them. */
export const VAULT_ENTITIES: Readonly<Record<"block" | "datastore" | "datasource", SchemaEntity>> = {
  block: {
    name: "Block",
    tableName: "block",
    purpose: "One piece of the user's content: a message, a mail, a note, a paragraph, a bookmark or a file",
    category: "content",
    columns: [
      ID,
      text("source_uid", "lasting identity of the block in its source"),
      text("content", "the text itself", true),
      text("property_text", "values of properties, such as sender, subject or address", true),
      ...TIMES,
      text("structure_type", "how the blocks below it are arranged"),
      { name: "datastore", type: "INTEGER", purpose: "the datastore that holds the block" },
      { name: "container", type: "INTEGER", purpose: "the block directly above it, if any" },
      { name: "root_id", type: "INTEGER", purpose: "the topmost block above it, if any" },
      text("metadata", "JSON; entity.type says what it is, such as Email, Message or Bookmark", true),
      text("id_path", "JSON list of the source_uid of the blocks above it"),
    ],
    commonOperations: ["find by words", "list the newest", "filter by time"],
    sensitivity: 2,
  },
  datastore: {
    name: "Datastore",
    tableName: "datastore",
    purpose: "One imported collection, such as a mailbox or an export of chats",
    category: "organization",
    columns: [
      ID,
      text("name", "what the user calls it"),
      text("description", "what the user says about it"),
      { name: "datasource", type: "INTEGER", purpose: "the datasource that it came from" },
      ...TIMES,
    ],
    commonOperations: ["name where a block comes from"],
    sensitivity: 1,
  },
  datasource: {
    name: "Datasource",
    tableName: "datasource",
    purpose: "The application or service that datastores came from",
    category: "organization",
    columns: [ID, text("name", "name of the application or service"), ...TIMES],
    commonOperations: ["filter by application"],
    sensitivity: 1,
  },
};
