interface Coded {
  readonly code: string;
}

export interface LocalAiDiagnosticsSnapshot<Diagnostic extends Coded> {
  readonly samples: readonly Diagnostic[];
  readonly summary: {
    readonly total: number;
    readonly sampled: number;
    readonly byCode: Readonly<Record<string, number>>;
    readonly sampleCapPerCode: number;
  };
}

export const LOCAL_AI_DIAGNOSTIC_SAMPLES_PER_CODE = 20;

/** Counts what was left out, and keeps the first few of each code. */
export class LocalAiSkipDiagnosticsAccumulator<Diagnostic extends Coded = Coded> {
  readonly #sampleCapPerCode: number;
  readonly #counts = new Map<string, number>();
  readonly #samples: Diagnostic[] = [];

  constructor(sampleCapPerCode = LOCAL_AI_DIAGNOSTIC_SAMPLES_PER_CODE) {
    this.#sampleCapPerCode = sampleCapPerCode;
  }

  append(diagnostics: Iterable<Diagnostic>): void {
    for (const diagnostic of diagnostics) {
      const before = this.#counts.get(diagnostic.code) ?? 0;
      if (before < this.#sampleCapPerCode) this.#samples.push(diagnostic);
      this.#counts.set(diagnostic.code, before + 1);
    }
  }

  snapshot(): LocalAiDiagnosticsSnapshot<Diagnostic> {
    const total = [...this.#counts.values()].reduce((sum, count) => sum + count, 0);
    return {
      samples: this.#samples.map((sample) => ({ ...sample })),
      summary: {
        total,
        sampled: this.#samples.length,
        byCode: Object.fromEntries(this.#counts),
        sampleCapPerCode: this.#sampleCapPerCode,
      },
    };
  }
}
