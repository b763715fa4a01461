import { Store } from "../bridge/store.ts";

/** Whether the palette is open, and with which text it began. */
export const paletteStore = new Store<{ readonly text: string } | null>(null);

export const openPalette = (text = ""): void => paletteStore.set({ text });
export const closePalette = (): void => paletteStore.set(null);
