import { Fragment } from 'react';

const latinRuns = /([!-~](?:[ -~]*[!-~])?)/;
const numbers = /(\d+(?:[.,:/+-]\d+)*%?)/;

/**
 * Marks names, numbers and codes inside Chinese text as data, so that nothing translates or
 * reads them as words. Their typeface comes by itself.
 */
export function LatinText({ text }: { text: string }) {
  // One element, which stays one text where its parent puts each child in a row or a line of its own.
  return (
    <span>
      {/* Splitting by a pattern in brackets puts its matches at the odd places. */}
      {text.split(latinRuns).map((run, place) =>
        place % 2 === 0 ? (
          run
        ) : (
          <span key={place} data-latin="" translate="no">
            {run.split(numbers).map((part, index) =>
              index % 2 === 0 ? (
                <Fragment key={index}>{part}</Fragment>
              ) : (
                <span key={index} data-number="">
                  {part}
                </span>
              ),
            )}
          </span>
        ),
      )}
    </span>
  );
}
