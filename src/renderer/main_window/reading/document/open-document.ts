import type { PlacedRow } from "./arrange-rows.ts";
import { arrangeRows } from "./arrange-rows.ts";
import { DocumentReader } from "./document-reader.ts";
import { DocumentWindow, type ReadingPlace } from "./document-window.ts";

/** A document that is being read: what is known of it, what is open in it, and where its reader is. */
export class OpenDocument {
  readonly reader: DocumentReader;
  readonly window = new DocumentWindow();
  readonly #chosen = new Map<number, boolean>();
  readonly #measured = new Set<number>();
  #places: readonly (PlacedRow | undefined)[] = [];
  #edition = 0;

  constructor(database: string, rootId: number) {
    this.reader = new DocumentReader(database, rootId);
    this.reader.state.subscribe(() => this.#arrange());
    this.window.visible.subscribe(() => void this.reader.want(this.window.visible.value));
  }

  /** Reads it, or reads it again after it has changed. The reader stays where he is. */
  async open(start: ReadingPlace | null): Promise<void> {
    const place = this.window.place ?? start;
    const index = (place && (await this.reader.findPlace(place.id))) ?? 0;
    await this.reader.open({ first: index, last: index });
    if (place && place === start) this.window.show(start);
  }

  readonly toggle = ({ row, isOpen }: PlacedRow): void => {
    this.#chosen.set(row.id, !isOpen);
    this.#arrange();
  };

  #arrange(): void {
    const { value: state } = this.reader.state;
    if (!state) return;
    const arrangement = arrangeRows(state.rows, { chosen: this.#chosen, sizes: state.sizes });
    const isMoved = state.edition !== this.#edition;
    this.#edition = state.edition;
    this.#places = arrangement.places;
    this.window.arrange(arrangement, isMoved);
    for (const id of arrangement.endless) {
      if (this.#measured.has(id)) continue;
      this.#measured.add(id);
      void this.reader.measure(id);
    }
  }
}
