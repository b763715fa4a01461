export interface Drawing {
  readonly svg: string;
  readonly width: number;
  readonly height: number;
}

export interface DiagramRequest {
  readonly id: number;
  readonly code: string;
  readonly colors: Readonly<Record<string, string>>;
}

export interface DiagramAnswer {
  readonly id: number;
  /** Absent when the text is no diagram. */
  readonly drawing?: Drawing;
}

const PATIENCE_MS = 5_000;
const KEPT_DRAWINGS = 50;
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

const drawings = new Map<string, Promise<Drawing | undefined>>();
let worker: Worker | undefined;
let count = 0;

/** Draws in the colours that the window has now. */
export function drawDiagram(code: string, colorMode: string): Promise<Drawing | undefined> {
  const key = `${colorMode}\n${code}`;
  const drawing = drawings.get(key) ?? draw(code);
  drawings.set(key, drawing);
  const [oldest] = drawings.keys();
  if (drawings.size > KEPT_DRAWINGS) drawings.delete(oldest!);
  return drawing;
}

function draw(code: string): Promise<Drawing | undefined> {
  const styles = getComputedStyle(document.documentElement);
  const colors = Object.fromEntries(
    Object.entries(COLORS).map(([name, token]) => [name, styles.getPropertyValue(token).trim()]),
  );
  worker ??= new Worker(new URL("./diagram-worker.ts", import.meta.url), { type: "module" });
  const artist = worker;
  count += 1;
  const id = count;
  const { promise, resolve } = Promise.withResolvers<Drawing | undefined>();
  const end = (drawing?: Drawing) => {
    clearTimeout(timer);
    artist.removeEventListener("message", hear);
    resolve(drawing);
  };
  const hear = ({ data }: MessageEvent<DiagramAnswer>) => {
    if (data.id === id) end(data.drawing);
  };
  // Some texts would take for ever. The next diagram gets a worker of its own.
  const timer = setTimeout(() => {
    artist.terminate();
    if (worker === artist) worker = undefined;
    end();
  }, PATIENCE_MS);
  artist.addEventListener("message", hear);
  artist.postMessage({ id, code, colors } satisfies DiagramRequest);
  return promise;
}
