import { Store } from "../bridge/store.ts";

export interface PaletteState {
  readonly shows: "finder" | "shortcuts";
  /** With which text it began. */
  readonly text: string;
}

/** What was typed is still there when the palette is opened again so soon. */
const REOPENED_MS = 90_000;

/** None while the palette is closed. */
export const paletteStore = new Store<PaletteState | null>(null);

let typed = { text: "", at: 0 };

export function openPalette(text?: string): void {
  const earlier = Date.now() - typed.at < REOPENED_MS ? typed.text : "";
  paletteStore.set({ shows: "finder", text: text ?? earlier });
}

export const openShortcuts = (): void => paletteStore.set({ shows: "shortcuts", text: "" });

/** `text` is what may be wanted once more. */
export function closePalette(text = ""): void {
  typed = { text, at: Date.now() };
  paletteStore.set(null);
}
