const DAY_MS = 86_400_000;

/** From the earliest to the latest of some times, which are ISO texts in UTC. */
export class TimeSpan {
  earliest: string | undefined;
  latest: string | undefined;

  add(time: string | undefined): this {
    if (!time) return this;
    if (!this.earliest || time < this.earliest) this.earliest = time;
    if (!this.latest || time > this.latest) this.latest = time;
    return this;
  }

  get days(): number {
    if (!this.earliest || !this.latest) return 0;
    return Math.round((Date.parse(this.latest) - Date.parse(this.earliest)) / DAY_MS);
  }
}
