/** Asks a worker to stop by itself. It travels in the task's data, and both threads see the same cell. */
export interface CooperativeCancelSignal {
  /** One cell: 1 once cancellation is wanted. */
  readonly flag: Int32Array<SharedArrayBuffer>;
}

export function createCooperativeCancelSignal(): CooperativeCancelSignal {
  return { flag: new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT)) };
}

export function requestCooperativeCancel({ flag }: CooperativeCancelSignal): void {
  Atomics.store(flag, 0, 1);
  Atomics.notify(flag, 0);
}
