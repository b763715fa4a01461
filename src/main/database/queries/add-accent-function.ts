import type Database from "better-sqlite3";
import { withoutAccents } from "../../../../shared/search/accents.ts";
import { comparedText } from "../../../../shared/search/compared-text.ts";

/** For SQL: `without_accents(text)`, in small letters and as texts are compared. */
export function addAccentFunction(database: Database.Database): void {
  database.function("without_accents", { deterministic: true }, (text) =>
    withoutAccents(comparedText(String(text ?? ""))),
  );
}
