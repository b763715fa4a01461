import { readFile } from "node:fs/promises";
import { z } from "zod";
import { messageOf } from "../../../libs/message-of.ts";
import { type SchemaDescription, SchemaDescriptionSchema } from "./schema-description.ts";

/** Reads the description of a database from a JSON file. */
export class SchemaLoader {
  async load(path: string): Promise<SchemaDescription> {
    try {
      const parsed = SchemaDescriptionSchema.safeParse(JSON.parse(await readFile(path, "utf8")));
      if (parsed.success) return parsed.data;
      const faults = z.prettifyError(parsed.error);
      console.error("[SchemaLoader] Schema validation failed:", faults);
      throw new Error(`Schema validation failed: ${faults}`);
    } catch (error) {
      throw new Error(`Failed to load schema from ${path}: ${messageOf(error)}`, { cause: error });
    }
  }

  validate(document: unknown): boolean {
    const { success, error } = SchemaDescriptionSchema.safeParse(document);
    if (error) console.error("[SchemaLoader] Validation failed:", z.prettifyError(error));
    return success;
  }
}
