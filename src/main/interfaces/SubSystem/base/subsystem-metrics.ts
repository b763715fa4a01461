/**
 * Keeps running totals for each event name and operation, plus a short list of the latest events,
 * all in memory. Recording adds to the totals; reporting derives averages from them and changes
 * nothing, so the figures cover the time since the last clear.
 */
interface EventTotals {
  count: number;
  lastEmitted: number;
  totalMs: number;
}

interface OperationTotals {
  count: number;
  lastExecuted: number;
  totalMs: number;
}

export interface RecentEvent {
  timestamp: number;
  eventName: string;
  processingTime: number;
  deliveredToWindow: boolean;
}

export interface OperationMetrics {
  operation: string;
  count: number;
  averageTime: number;
  lastExecuted: number;
}

export interface ServiceMetrics {
  eventMetrics: {
    eventName: string;
    emitCount: number;
    lastEmitted: number;
    averageProcessingTime: number;
  }[];
  recentEvents: RecentEvent[];
  operationMetrics: OperationMetrics[];
}

/** Counts what a subsystem publishes and how long its operations take. */
export class SubsystemMetrics {
  static readonly KEPT_EVENTS = 50;
  static readonly REPORTED_EVENTS = 10;

  readonly #events = new Map<string, EventTotals>();
  readonly #operations = new Map<string, OperationTotals>();
  readonly #recentEvents: RecentEvent[] = [];

  recordEvent(eventName: string, processingTime: number, deliveredToWindow: boolean): void {
    const timestamp = Date.now();
    // A new name starts from zeros and is counted at once, so a stored entry has a count of at
    // least 1 and no average divides by zero.
    const totals = this.#events.get(eventName) ?? { count: 0, lastEmitted: 0, totalMs: 0 };
    totals.count += 1;
    totals.lastEmitted = timestamp;
    totals.totalMs += processingTime;
    this.#events.set(eventName, totals);
    this.#recentEvents.push({ timestamp, eventName, processingTime, deliveredToWindow });
    // Each call adds one event, so dropping one is enough: the 51st pushes out the oldest and 50
    // remain.
    if (this.#recentEvents.length > SubsystemMetrics.KEPT_EVENTS) this.#recentEvents.shift();
  }

  recordOperation(operation: string, durationMs: number): void {
    const totals = this.#operations.get(operation) ?? { count: 0, lastExecuted: 0, totalMs: 0 };
    totals.count += 1;
    totals.lastExecuted = Date.now();
    totals.totalMs += durationMs;
    this.#operations.set(operation, totals);
  }

  /**
   * Of the kept events it gives the last ten, the oldest of them first.
   */
  report(): ServiceMetrics {
    return {
      eventMetrics: [...this.#events].map(([eventName, { count, lastEmitted, totalMs }]) => ({
        eventName,
        emitCount: count,
        lastEmitted,
        averageProcessingTime: totalMs / count,
      })),
      recentEvents: this.#recentEvents.slice(-SubsystemMetrics.REPORTED_EVENTS),
      operationMetrics: this.reportOperations(),
    };
  }

  reportOperations(): OperationMetrics[] {
    // Two runs of 10 and 30 ms leave a count of 2 and a total of 40, hence an average of 20.
    return [...this.#operations].map(([operation, { count, lastExecuted, totalMs }]) => ({
      operation,
      count,
      averageTime: totalMs / count,
      lastExecuted,
    }));
  }

  clear(): void {
    this.#events.clear();
    this.#operations.clear();
    this.#recentEvents.length = 0;
  }
}
