interface TypedEvent {
  readonly type: string;
}

export interface EventBuckets<Event extends TypedEvent> {
  readonly onlyInA: readonly Event[];
  readonly onlyInB: readonly Event[];
  readonly commonByType: Readonly<Record<string, number>>;
}

/** What one run has more of than the other, of each type of event. */
export function bucketByType<Event extends TypedEvent>(
  eventsA: readonly Event[],
  eventsB: readonly Event[],
): EventBuckets<Event> {
  const [byTypeA, byTypeB] = [eventsA, eventsB].map((events) => Map.groupBy(events, ({ type }) => type)) as [
    Map<string, Event[]>,
    Map<string, Event[]>,
  ];
  const buckets = [...new Set([...byTypeA.keys(), ...byTypeB.keys()])].map((type) => {
    const ofA = byTypeA.get(type) ?? [];
    const ofB = byTypeB.get(type) ?? [];
    const common = Math.min(ofA.length, ofB.length);
    return { type, common, onlyInA: ofA.slice(common), onlyInB: ofB.slice(common) };
  });
  const shared = buckets.filter(({ common }) => common > 0).map(({ type, common }) => [type, common]);
  return {
    onlyInA: buckets.flatMap(({ onlyInA }) => onlyInA),
    onlyInB: buckets.flatMap(({ onlyInB }) => onlyInB),
    commonByType: Object.fromEntries(shared),
  };
}
