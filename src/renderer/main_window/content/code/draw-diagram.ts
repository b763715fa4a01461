/*
 * Has diagrams drawn by a worker and keeps the latest results, so that a diagram shown again
 * appears without new work. The worker cannot read the page's styles, so the colours are looked up
 * here and sent along.
 */
import { PatientWorker } from "./patient-worker.ts";

export interface DiagramTask {
  readonly code: string;
  readonly colors: Readonly<Record<string, string>>;
}

const PATIENCE_MS = 5_000;
const KEPT_DRAWINGS = 50;
/**
 * Names of mermaid's theme variables, each with the CSS property that supplies its value.
 */
const COLORS = {
  primaryColor: "--surface-2",
  primaryBorderColor: "--border-strong",
  primaryTextColor: "--text-primary",
  secondaryColor: "--surface-3",
  tertiaryColor: "--surface-1",
  lineColor: "--text-tertiary",
  textColor: "--text-primary",
  background: "--surface-1",
};

const artist = new PatientWorker<DiagramTask, string>(
  () => new Worker(new URL("./diagram-worker.ts", import.meta.url), { type: "module" }),
  PATIENCE_MS,
);
/**
 * Holds promises, not results, so that a second request for a diagram still being drawn joins the
 * first.
 */
const drawings = new Map<string, Promise<string | undefined>>();

/** An SVG in the colours that the window has now. Nothing comes of a text that is no diagram. */
export function drawDiagram(code: string, colorMode: string): Promise<string | undefined> {
  const key = `${colorMode}\n${code}`;
  const drawing = drawings.get(key) ?? artist.ask({ code, colors: readColors() });
  drawings.set(key, drawing);
  // A map keeps the order of insertion, and setting a key it has does not move it. The 51st
  // drawing thus pushes out the one first added, however recently that was used.
  const [oldest] = drawings.keys();
  if (drawings.size > KEPT_DRAWINGS) drawings.delete(oldest!);
  return drawing;
}

function readColors(): DiagramTask["colors"] {
  const styles = getComputedStyle(document.documentElement);
  return Object.fromEntries(
    Object.entries(COLORS).map(([name, token]) => [name, styles.getPropertyValue(token).trim()]),
  );
}
