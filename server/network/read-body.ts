interface Answer {
  body: AsyncIterable<Uint8Array> | null;
}

/** The whole body. Stops with the refusal as soon as it exceeds its limit. */
export async function readBytes({ body }: Answer, limitBytes: number, refusal: Error): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.byteLength;
    if (size > limitBytes) throw refusal;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** The body as JSON, or null when it is none. */
export async function readJson(answer: Answer, limitBytes: number, refusal: Error): Promise<unknown> {
  const bytes = await readBytes(answer, limitBytes, refusal);
  try {
    return JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    return null;
  }
}
