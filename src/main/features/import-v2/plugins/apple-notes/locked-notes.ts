import type { PluginWarning } from "../../framework/plugin-context.ts";

const MOST_NAMED = 5;

/** Tells a person which notes came without their text. */
export class LockedNotes {
  readonly #titles: string[] = [];
  #count = 0;

  add(title: string): void {
    this.#count += 1;
    if (this.#titles.length < MOST_NAMED) this.#titles.push(`“${title}”`);
  }

  describe(): PluginWarning | undefined {
    const count = this.#count;
    if (count === 0) return undefined;
    const more = count - this.#titles.length;
    const names = this.#titles.join(", ") + (more > 0 ? ` and ${more} more` : "");
    const [are, them] = count === 1 ? ["note is", "it"] : ["notes are", "them"];
    return {
      code: "LOCKED_NOTES",
      message: `${count} ${are} locked: ${names}. To bring the text, remove the lock in Notes and import ${them} again.`,
      details: { count },
    };
  }
}
