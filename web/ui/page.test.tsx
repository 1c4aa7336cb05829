import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Page, PageAnswer } from './page.tsx';
import './tokens.css';

test('the answer to a press far down in a long list is in sight', async () => {
  await render(
    <div style={{ height: 300 }}>
      <Page label="Contacts">
        <PageAnswer>Copied</PageAnswer>
        <div style={{ height: 2000 }} />
        <button type="button">Last</button>
      </Page>
    </div>,
  );
  await page.getByRole('button').click();
  await expect.element(page.getByText('Copied')).toBeInViewport();
});
