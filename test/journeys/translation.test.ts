/*
 * Follows translation through the browser: adding a model, reading incoming messages in Chinese,
 * correcting a translation by hand and sending a draft in the customer's language. The tests
 * script the answers of `models` by text or key, then act on the page and wait for its visible
 * words. Afterwards `models.calls` counts the requests for a text, which shows whether a
 * translation was reused or asked for again. A scripted answer has to be in place before the step
 * that makes the page ask.
 */
import { expect, test } from 'vitest';
import type { AiProfile } from '../../shared/ai-models/ai-profile.ts';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { ask, loseAnswer } from '../builders/page-steps.ts';
import {
  field,
  message,
  models,
  openChat,
  openTranslating,
  receive,
} from '../builders/translating-workbench.ts';
import { openWorkbench } from '../builders/workbench.ts';

test('a model is added in three steps, and from then on customers are read in Chinese', async () => {
  const workbench = await openWorkbench();
  const page = await workbench.open();
  const next = () => page.keyboard.press('Enter');
  /** Up to the end of the second step. */
  async function tryModel(apiKey: string) {
    await page.getByLabel('自定义').check();
    await page.getByLabel('Base URL').fill(models.url);
    await page.getByLabel('模型名').fill('m-1');
    await page.getByLabel('API Key').fill(apiKey);
    // Enter is pressed once per step. The outcome of the second step is left to the caller,
    // because it differs from call to call.
    await next();
    await next();
  }
  await page.getByRole('button', { name: '配置免费模型' }).click();
  await page.getByRole('button', { name: '新增模型' }).click();
  await expect.poll(() => page.getByRole('dialog').getByRole('link').count()).toBe(5);
  expect(await accessibilityFaults(page)).toEqual([]);
  // This attempt fails on the address, before the key matters: `models.url` lies in the internal
  // network, which has to be allowed by the switch first.
  await tryModel('wrong');
  await page.getByRole('alert').getByText('这个地址指向内网').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('switch', { name: '允许连接内网' }).click();
  await page.getByText('已保存，立即生效。').waitFor();

  await page.getByRole('button', { name: '新增模型' }).click();
  // The 401 is tied to the key `wrong`, so the later attempt with another key isn't refused by it.
  models.always({ status: 401 }, { key: 'wrong' });
  await tryModel('wrong');
  await page.getByRole('alert').getByText('模型认证失败，请检查密钥与权限').waitFor();
  await page.getByRole('button', { name: '返回修改' }).click();
  // The blanks around the key must be dropped. The masked key further down ends in `ight`, the
  // last four characters of `right` without them.
  await page.getByLabel('API Key').fill(' right ');
  await next();
  await next();
  const isTested = page.getByText('连接成功，可以使用翻译与 AI 功能。');
  await isTested.waitFor();
  // Its test is too old by now: it is tested once more.
  const refusal = { error: '测试已过期，请重新测试连接', code: 'AI_TEST_REQUIRED' };
  // With `times: 1` a single request is refused here and later ones pass. The next Enter therefore
  // repeats the test, and the one after that saves.
  await page.route('**/ai/setup', (route) => route.fulfill({ status: 422, json: refusal }), { times: 1 });
  await next();
  await page.getByRole('alert').getByText(refusal.error).waitFor();
  await next();
  await isTested.waitFor();
  await loseAnswer(page, '**/ai/setup');
  await next();
  const model = page.getByRole('group', { name: 'm-1' });
  await model.getByText('默认模型').waitFor();
  // Playwright's `waitFor` fails when a locator matches several elements, so a model stored twice
  // under this name would show up here.
  await model.getByText('****ight').waitFor();

  // The demo has a translator of its own.
  await page.getByText('高级：单独指定翻译模型').click();
  await page.getByLabel('翻译使用').selectOption('跟随默认模型');
  await model.getByText('翻译', { exact: true }).waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.getByRole('button', { name: '会话', exact: true }).click();
  expect(await page.getByText('还没有配置模型').count()).toBe(0);
  await openChat(page, 'Oliver Bennett');
  await receive(workbench, 'Oliver Bennett', 'Any news?');
  await message(page, 'Any news?').getByText('[译] Any news?').waitFor();
  expect(models.calls({ textIncludes: 'Any news?' })).toHaveLength(1);
});

test('a translation is asked for, asked for again, and corrected by hand', async () => {
  const workbench = await openTranslating();
  const { page } = workbench;
  await openChat(page, 'Carmen Ruiz');
  // The failure holds for every request with this text, so a repeated request couldn't hide behind
  // a success; the count of calls below would tell.
  models.always({ status: 402, delayMs: 300 }, { textIncludes: 'Gracias' });
  await receive(workbench, 'Carmen Ruiz', 'Gracias');
  await message(page, 'Gracias').getByText('翻译失败：模型额度或余额不足，请检查服务商账户').waitFor();

  const reply = message(page, 'I will prepare the quotation today.');
  models.answer({ status: 500 }, { textIncludes: 'I will prepare' });
  await reply.getByRole('button', { name: '翻译' }).click();
  await reply.getByRole('alert').getByText('翻译失败：模型服务暂时不可用').waitFor();
  models.answer({ content: '我今天准备报价单。' }, { textIncludes: 'I will prepare' });
  await reply.getByRole('button', { name: '重试' }).click();

  await reply.getByTitle('机器翻译').click();
  const editor = page.getByRole('textbox', { name: '校对译文' });
  await editor.fill('谢谢');
  // Escape must discard 谢谢: the next line finds the machine's text unchanged and opens the editor
  // from it.
  await editor.press('Escape');
  await reply.getByText('我今天准备报价单。').click();
  await editor.fill('我今天就准备报价单。');
  await page.getByRole('button', { name: '保存校对' }).click();
  const corrected = reply.getByTitle('人工校对过');
  // The corrected text must also hold the focus, so that keyboard users go on where they were when
  // the editor closes.
  await corrected.and(page.locator(':focus')).waitFor();
  // A page that is opened anew asks again once the failure has rested.
  expect(models.calls({ textIncludes: 'Gracias' })).toHaveLength(1);
  await page.reload();
  await openChat(page, 'Carmen Ruiz');
  // A locator is looked up anew at each use, so the one made before the reload finds the text on
  // the new page.
  expect(await corrected.textContent()).toBe('我今天就准备报价单。');
});

test('a customer is translated once, by the model that another window has chosen, and not when it says so', async () => {
  const workbench = await openTranslating();
  const { page, open } = workbench;
  await openChat(page, 'Carmen Ruiz');
  const other = await open('?view=ai');
  const service = { name: 'Next', baseUrl: models.url, apiKey: 'next', model: 'm-2' };
  const { id: providerId } = await ask<AiProfile>(other, 'POST', 'ai/providers', service);
  await ask(other, 'PUT', 'translation/preferences', { providerId });
  await page.waitForLoadState('networkidle');
  await receive(workbench, 'Carmen Ruiz', 'Muchas gracias');
  await message(page, 'Muchas gracias').getByText('[译] Muchas gracias').waitFor();
  // Two windows are open on the same workbench, yet the incoming message may cost one call only.
  expect(models.calls({ textIncludes: 'Muchas gracias' })).toHaveLength(1);

  const isOn = other.getByRole('switch', { name: '自动翻译收到的文本消息' });
  await expect.poll(() => isOn.isChecked()).toBe(true);
  // Now the change goes the other way: the first window turns translation off, and the switch in
  // the other has to follow without a reload.
  await ask(page, 'PUT', 'translation/preferences', { autoTranslate: false });
  await expect.poll(() => isOn.isChecked()).toBe(false);
});

test('a text is translated into the customer’s language before it is sent', async () => {
  const workbench = await openTranslating();
  const { page } = workbench;
  await openChat(page, 'Carmen Ruiz');
  // While the model works, the user looks into another chat, and the customer writes what may be any language.
  const answer = Promise.withResolvers<object>();
  models.answer(answer.promise, { textIncludes: '可以' });
  await field(page).fill('可以');
  await page.getByRole('button', { name: '翻译草稿' }).click();
  // Wait until the request has reached the model. Then the change of chat and the Enter below
  // surely fall into the time when the translation is still open.
  await models.nextCall({ textIncludes: '可以' });
  for (const name of ['Oliver Bennett', 'Carmen Ruiz']) await openChat(page, name);
  // This Enter must not send the untranslated draft. The loop below still finds 可以 in the field.
  await field(page).press('Enter');
  answer.resolve({});
  await page.getByRole('region', { name: '译文预览 · 西班牙语' }).waitFor();
  await receive(workbench, 'Carmen Ruiz', 'Ok');
  await message(page, '[译] Ok').waitFor();
  // The first round ends with a reload and the second with nothing. So the second shows that both
  // the draft and the demand to choose a language outlast the reload.
  for (const again of [() => page.reload(), async () => null]) {
    await field(page).press('Enter');
    await page.getByText('请选择发送语言').waitFor();
    expect(await field(page).inputValue()).toBe('可以');
    await again();
  }

  await field(page).fill('');
  await receive(workbench, 'Carmen Ruiz', 'Hola');
  const languages = page.getByRole('button', { name: '客户语言：西班牙语 ES' });
  await languages.press('ArrowDown');
  await page.keyboard.press('Home');
  await page.keyboard.press('ArrowUp');
  // Enter hasn't been pressed yet: `data-active` marks the option the keys have reached, not the
  // language chosen. One step further down is English, which Enter then takes.
  await page.getByRole('option', { name: '中文（简体）' }).and(page.locator('[data-active]')).waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '客户语言：英语 EN' }).and(page.locator(':focus')).waitFor();

  await field(page).fill('价格不变');
  // The match includes the direction, so this answer is used only if the language picked by hand
  // reached the prompt.
  models.answer({ content: 'The price stays' }, { textIncludes: 'from zh to en:\n\n价格不变' });
  await page.getByRole('button', { name: '翻译草稿' }).click();
  await page.getByText('The price stays').waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await field(page).press('Enter');
  await page.getByText('请选择发送语言').waitFor();
  expect(await field(page).inputValue()).toBe('价格不变');
  await page.getByRole('button', { name: '使用英语译文' }).click();
  await page.getByText('发送：英语 · 输入框内容（Enter）').waitFor();
  await page.keyboard.press('Enter');
  await page.getByLabel('已发送消息正文').getByText('The price stays').waitFor();

  // The same text costs no second call, and can go out as it is. Who asks again also chooses again.
  await field(page).fill('价格不变');
  // The second round shows that choosing the original doesn't settle the matter for good:
  // translating again brings the choice back. Together with the translation sent before, that
  // makes three requests by the user and one call to the model.
  for (let round = 0; round < 2; round++) {
    await page.getByRole('button', { name: '翻译草稿' }).click();
    await page.getByRole('button', { name: '使用原文发送' }).click();
  }
  await page.keyboard.press('Enter');
  await page.getByLabel('已发送消息正文').getByText('价格不变').waitFor();
  expect(models.calls({ textIncludes: '价格不变' })).toHaveLength(1);
});
