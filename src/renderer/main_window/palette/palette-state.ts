import { Store } from "../bridge/store.ts";

export interface PaletteState {
  readonly shows: "finder" | "shortcuts";
  /** With which text it began. */
  readonly text: string;
  /** That text was typed just now, while the palette was fetched. */
  readonly isFresh?: boolean;
  /** Enter was pressed after it. */
  readonly isEntered?: boolean;
}

/** What was typed is still there when the palette is opened again so soon. */
const REOPENED_MS = 90_000;

/** None while the palette is closed. */
export const paletteStore = new Store<PaletteState | null>(null);

let typed = { text: "", at: 0 };

export function openPalette(text?: string): void {
  const earlier = Date.now() - typed.at < REOPENED_MS ? typed.text : "";
  paletteStore.set({ shows: "finder", text: text ?? earlier });
  window.addEventListener("keydown", catchKey, true);
}

/** The palette has its field now, which hears the keys itself. */
export const endCatchingKeys = (): void => window.removeEventListener("keydown", catchKey, true);

/** Who opens the palette types at once, and means its field. */
function catchKey(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey } = event;
  const state = paletteStore.value;
  if (!state || ctrlKey || metaKey) return;
  event.preventDefault();
  event.stopPropagation();
  const typed = state.isFresh ? state.text : "";
  if (key === "Escape") closePalette();
  else if (key === "Backspace") paletteStore.set({ ...state, text: typed.slice(0, -1), isFresh: true });
  else if (key === "Enter") paletteStore.set({ ...state, isEntered: state.isFresh });
  else if (key.length === 1) paletteStore.set({ ...state, text: typed + key, isFresh: true });
}

export const openShortcuts = (): void => paletteStore.set({ shows: "shortcuts", text: "" });

/** `text` is what may be wanted once more. */
export function closePalette(text = ""): void {
  endCatchingKeys();
  typed = { text, at: Date.now() };
  paletteStore.set(null);
}
