/** Terms of one category that cite the same source. */
export interface TermGroup {
  category: string;
  source: { author: string; title: string; url: string };
  terms: { term: string; termZh: string; short: string; detail: string; related: string[] }[];
}
