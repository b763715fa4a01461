const SIGNAL = { goOn: 0, busy: 1, stopped: 2 } as const;
const UPDATE_INTERVAL_MS = 100;

/** Whether work has to leave the way free, or has to end. */
export interface WorkSignal {
  isBusy(): boolean;
  isStopped(): boolean;
}

/** Keeps a thread informed while it works. It reads the signal with `readWorkSignal`. */
export async function withWorkSignal<Result>(
  { isBusy, isStopped }: WorkSignal,
  work: (signal: SharedArrayBuffer) => Promise<Result>,
): Promise<Result> {
  const buffer = new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT);
  const cell = new Int32Array(buffer);
  const update = () => {
    const isInTheWay = () => (isBusy() ? SIGNAL.busy : SIGNAL.goOn);
    Atomics.store(cell, 0, isStopped() ? SIGNAL.stopped : isInTheWay());
  };
  update();
  const timer = setInterval(update, UPDATE_INTERVAL_MS);
  try {
    return await work(buffer);
  } finally {
    clearInterval(timer);
  }
}

export function readWorkSignal(buffer: SharedArrayBuffer): WorkSignal {
  const cell = new Int32Array(buffer);
  return {
    isBusy: () => Atomics.load(cell, 0) === SIGNAL.busy,
    isStopped: () => Atomics.load(cell, 0) === SIGNAL.stopped,
  };
}
