import type Database from "better-sqlite3";
import { withoutAccents } from "../../../../shared/search/accents.ts";

/** For SQL: `without_accents(text)`, in small letters. */
export function addAccentFunction(database: Database.Database): void {
  database.function("without_accents", { deterministic: true }, (text) => withoutAccents(String(text ?? "")));
}
