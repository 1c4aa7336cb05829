/** The body as JSON, or null when it is none. Stops with the refusal as soon as the body exceeds its limit. */
export async function readJson(response: Response, limitBytes: number, refusal: Error): Promise<unknown> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.byteLength;
    if (size > limitBytes) throw refusal;
    chunks.push(chunk);
  }
  try {
    return JSON.parse(new TextDecoder().decode(Buffer.concat(chunks)));
  } catch {
    return null;
  }
}
