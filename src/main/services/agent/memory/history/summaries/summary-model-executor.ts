export interface SummaryCallOptions {
  readonly maxTokens?: number | undefined;
  readonly signal?: AbortSignal | undefined;
}

export interface GeneratedSummary {
  readonly text: string;
  readonly usage: {
    readonly promptTokens: number;
    /** Of the text, without what the model thought before. */
    readonly completionTokens: number;
    readonly totalTokens: number;
  };
  readonly costUsd: number;
}

/** Has a model write a summary. */
export interface SummaryModelExecutor {
  generate(
    modelId: string,
    systemPrompt: string,
    userPrompt: string,
    options: SummaryCallOptions,
  ): Promise<GeneratedSummary>;
}
