import { afterEach, expect, it, vi } from "vitest";
import type { UiFilterOperator } from "../../../../../shared/data-grid/ui-records.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeBlocksUiQuery } from "./block-list.ts";

afterEach(() => vi.unstubAllEnvs());

it.each(["America/Los_Angeles", "Asia/Tokyo"])(
  "finds an event of a whole day by its own date in %s",
  (zone) => {
    vi.stubEnv("TZ", zone);
    const vault = tempVault();
    const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
    const type = addRow(vault, "block_date_types", { type: "startDate" });
    const json = { id_path: "[]", annotations_blocks: "[]", annotations_marks: "[]" };
    const times = {
      "the evening before": new Date(2024, 3, 30, 23),
      holiday: new Date(Date.UTC(2024, 4, 1)),
      "the same morning": new Date(2024, 4, 1, 1),
    };
    for (const [content, start] of Object.entries(times)) {
      const block = addRow(vault, "block", { datastore, content, ...json });
      addRow(vault, "block_dates", { block, type, date_value: start.getTime() });
    }
    const find = (operator: UiFilterOperator, day: number) => {
      const filter = { field: "startDate", operator, value: new Date(2024, 4, day).getTime() };
      const { rows } = executeBlocksUiQuery(vault, [filter], [{ field: "_id", direction: "asc" }], {});
      return rows.map(({ content }) => content);
    };
    expect(find("gte", 1)).toEqual(["holiday", "the same morning"]);
    expect(find("lt", 1)).toEqual(["the evening before"]);
    expect(find("gte", 2)).toEqual([]);
    expect(find("lt", 2)).toHaveLength(3);
  },
);
