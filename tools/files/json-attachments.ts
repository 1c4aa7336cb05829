// Attachments that lie in a JSON file as base64, each as a member "buffer". Together they can be longer than one text
// may be, so they are kept beside it.

const MEMBER = '"buffer":"';

/** The file's text, in which a number stands for each attachment. */
export function detachAttachments(file: Buffer): { text: string; attachments: Buffer[] } {
  const attachments: Buffer[] = [];
  const rest: Buffer[] = [];
  let done = 0;
  // Inside a text every quotation mark is escaped, so that only the member itself begins like this.
  for (let at = file.indexOf(MEMBER); at >= 0; at = file.indexOf(MEMBER, done)) {
    const start = at + MEMBER.length;
    const end = file.indexOf('"', start);
    if (end < 0) throw new Error('The last attachment is cut off');
    rest.push(file.subarray(done, start), Buffer.from(String(attachments.length)));
    attachments.push(file.subarray(start, end));
    done = end;
  }
  return { text: Buffer.concat([...rest, file.subarray(done)]).toString(), attachments };
}

/** The file again, whatever else has changed in its text. */
export function attachAgain(text: string, attachments: readonly Buffer[]): Buffer {
  const parts = text.split(/(?<="buffer":")(\d+)(?=")/);
  return Buffer.concat(
    parts.map((part, index) => (index % 2 === 1 && attachments[Number(part)]) || Buffer.from(part)),
  );
}
