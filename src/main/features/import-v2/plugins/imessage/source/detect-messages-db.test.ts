import { expect, it } from "vitest";
import {
  classifyMessagesDb,
  detectMessagesDbSchema,
  MESSAGES_PROFILE,
  type MessagesDbProbe,
} from "./detect-messages-db.ts";
import { parseSingleTableSelect } from "./messages-queries.ts";

const { requiredColumns } = MESSAGES_PROFILE;

function probe(missing: readonly string[] = [], change: Partial<MessagesDbProbe> = {}): MessagesDbProbe {
  const tables = Object.entries(requiredColumns).map(([table, columns]) => {
    const present = columns.filter(
      (column) => !missing.includes(table) && !missing.includes(`${table}.${column}`),
    );
    return [table, new Set(present)] as const;
  });
  return {
    tableColumns: new Map(tables),
    hasPropertiesTable: true,
    propertiesTableMalformed: false,
    ...change,
  };
}

it.each([
  [
    "a new one",
    probe([], { clientVersion: "19024" }),
    { version: "modern", confidence: 95, compatible: true },
    {},
  ],
  ["one without its number", probe(), { version: "modern", confidence: 90 }, {}],
  [
    "an old one",
    probe(["message.date_edited"]),
    { version: "legacy", compatible: true },
    { missingColumns: ["message.date_edited"] },
  ],
  ["one without texts", probe(["message.text"]), { compatible: false }, { missingColumns: ["message.text"] }],
  [
    "one without members",
    probe(["chat_handle_join"]),
    { compatible: false },
    { missingTables: ["chat_handle_join"] },
  ],
  [
    "one of another program",
    probe([], { hasPropertiesTable: false }),
    { compatible: false },
    { corroborationFailures: ["properties-table-missing"] },
  ],
])("knows %s", (_, found, detection, findings) => {
  expect(classifyMessagesDb(found, MESSAGES_PROFILE)).toMatchObject({ detection, findings });
});

it("gives no verdict on what it can't read", () => {
  expect(detectMessagesDbSchema("/nowhere", MESSAGES_PROFILE).detection.compatible).toBeNull();
});

it("refuses a query that would ask for nothing", () => {
  expect(requiredColumns.chat).toHaveLength(26);
  expect(requiredColumns.message).toHaveLength(85);
  expect(() => parseSingleTableSelect("SELECT ROWID AS id FROM chat")).toThrow("ZERO required columns");
});
