/*
 * Keeps contexts in a map for as long as the process runs and leaves credentials to the class it
 * extends. States are validated on the way in and again on the way out, and are held as JSON text
 * in between. A missing or unreadable entry is logged and given back as undefined, while an
 * invalid state on saving throws.
 */
import { z } from "zod";
import type { ContextPersistence, ContextStorageStats } from "./context-persistence.ts";
import { CredentialKeeper } from "./credential-keeper.ts";
import { type ExecutionContextState, ExecutionContextStateSchema } from "./execution-context-state.ts";
import { validState } from "./valid-state.ts";

/** Serves the short-lived context under which the database of actors is created or checked. */
export class InMemoryContextPersistence extends CredentialKeeper implements ContextPersistence {
  /**
   * From context id to JSON text. Text instead of objects means a loaded state shares nothing with
   * the saved one.
   */
  readonly #states = new Map<string, string>();

  loadExecutionContext(id: string): ExecutionContextState | undefined {
    const text = this.#states.get(id);
    if (text === undefined) {
      console.log(`[STUB] Context '${id}' not found in database`);
      return undefined;
    }
    try {
      const result = ExecutionContextStateSchema.safeParse(JSON.parse(text));
      if (result.success) console.log(`[STUB] Loaded context '${id}' from database`);
      else console.error(`[STUB] Invalid context data for '${id}':`, z.prettifyError(result.error));
      // Undefined when the check failed, so callers see a broken entry just like a missing one.
      return result.data;
    } catch (error) {
      console.error(`[STUB] Failed to parse context '${id}':`, error);
      return undefined;
    }
  }

  saveExecutionContext(state: ExecutionContextState): void {
    // Validates before the map is touched; if that throws, the entry saved earlier remains.
    const text = JSON.stringify(validState(state, "Invalid context state"), null, 2);
    this.#states.set(state.id, text);
    console.log(`[STUB] Saved context '${state.id}' to database (${Buffer.byteLength(text)} bytes)`);
  }

  deleteContext(id: string): boolean {
    const deleted = this.#states.delete(id);
    if (deleted) console.log(`[STUB] Deleted context '${id}' from database`);
    return deleted;
  }

  listContextIds(): string[] {
    return [...this.#states.keys()];
  }

  hasContext(id: string): boolean {
    return this.#states.has(id);
  }

  getStats(): ContextStorageStats {
    return {
      contextCount: this.#states.size,
      totalSize: [...this.#states.values()].reduce((sum, text) => sum + text.length, 0),
      credentialCount: this.credentials.count,
    };
  }

  clearAll(): void {
    this.#states.clear();
    this.credentials.clearAll();
    console.log("[STUB] Cleared all context data");
  }
}
