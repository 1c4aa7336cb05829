import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { DomainError } from '../../../shared/domain-error.ts';
import { emptyProduct, type ProductInput, productInputSchema } from '../../../shared/products/product.ts';
import type {
  FoundProduct,
  ProductDraft,
  ProductIntake,
  StagedProducts,
} from '../../../shared/products/product-import.ts';
import { fitsTextColumn } from '../../../shared/settings/workbench-settings.ts';
import { bindStores } from '../bind-stores.ts';
import { insertRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { now, requireOwner } from '../records.ts';
import { createProduct } from './product-rows.ts';

/** Sources of products, and what was found in them. Nothing of it is a product before the owner has confirmed it. */
const productIntakes = { createIntake, getIntake, listDrafts, stageDrafts, confirmDraft, discardDraft };

export type ProductIntakeRepository = ReturnType<typeof productIntakeRepository>;

export function productIntakeRepository(database: Database) {
  return bindStores(database, productIntakes);
}

type NewIntake = Pick<ProductIntake, 'sourceType' | 'sourceName' | 'warning'> & {
  /** Where its file lies. */
  storageKey?: string;
  table?: Pick<ProductIntake, 'headers' | 'rows'>;
};

interface IntakeRow {
  id: string;
  source_type: ProductIntake['sourceType'];
  source_name: string;
  status: ProductIntake['status'];
  data_json: string;
  error: string | null;
  warning: string | null;
  created_at: string;
}

interface DraftRow {
  id: string;
  intake_id: string;
  source_type: ProductIntake['sourceType'];
  source_name: string;
  status: ProductDraft['status'];
  data_json: string;
  warning: string | null;
  confirmed_product_id: string | null;
  created_at: string;
}

/** A table waits for its columns to be named; of every other source the products are known, and come with it. */
async function createIntake(
  database: Database,
  owner: string,
  source: NewIntake,
  found: FoundProduct[] = [],
): Promise<StagedProducts> {
  requireOwner(owner);
  const { sourceType, sourceName, storageKey, warning, table = { headers: [], rows: [] } } = source;
  const id = randomUUID();
  const time = now();
  await database.transaction(async (transaction) => {
    await insertRow(transaction, 'workbench_product_intakes', {
      id,
      owner_user_id: owner,
      source_type: sourceType,
      source_name: sourceName,
      storage_key: storageKey,
      status: sourceType === 'spreadsheet' ? 'mapping' : 'review',
      data_json: JSON.stringify(table),
      warning,
      created_at: time,
      updated_at: time,
    });
    await insertDrafts(transaction, owner, { id, sourceType, sourceName, warning }, found);
  });
  return readStaged(database, owner, id);
}

async function getIntake(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
  lock: 'FOR UPDATE' | '' = '',
): Promise<ProductIntake> {
  requireOwner(owner);
  const { rows } = await handle.query<IntakeRow>(
    `SELECT * FROM workbench_product_intakes WHERE id = $1 AND owner_user_id = $2 ${lock}`,
    [id, owner],
  );
  if (!rows[0]) throw new DomainError('INTAKE_NOT_FOUND', 404, '导入来源不存在或无权访问');
  return intakeOf(rows[0]);
}

/** What waits for the owner, in the order in which it came and stood in its source. */
async function listDrafts(
  handle: DatabaseTransaction,
  owner: string,
  intakeId: string | null = null,
): Promise<ProductDraft[]> {
  requireOwner(owner);
  const { rows } = await handle.query<DraftRow>(
    `SELECT * FROM workbench_product_drafts
     WHERE owner_user_id = $1 AND status = 'pending' AND ($2::text IS NULL OR intake_id = $2)
     ORDER BY created_at, id`,
    [owner, intakeId],
  );
  return rows.map(draftOf);
}

/**
 * Once for each source: whoever asks for the same again gets the drafts that there are. With columns that were corrected
 * since, others take their place, as long as nobody has dealt with one.
 */
async function stageDrafts(
  database: Database,
  owner: string,
  intakeId: string,
  found: FoundProduct[],
): Promise<StagedProducts> {
  await database.transaction(async (transaction) => {
    const intake = await getIntake(transaction, owner, intakeId, 'FOR UPDATE');
    const { rows: staged } = await transaction.query<Pick<DraftRow, 'status' | 'data_json'>>(
      `SELECT status, data_json FROM workbench_product_drafts
       WHERE owner_user_id = $1 AND intake_id = $2 ORDER BY id`,
      [owner, intakeId],
    );
    const isSame = isDeepStrictEqual(
      staged.map(({ data_json }) => data_json),
      found.map(draftText),
    );
    if (staged.length > 0 && (isSame || staged.some(({ status }) => status !== 'pending'))) return;
    await transaction.query(
      'DELETE FROM workbench_product_drafts WHERE owner_user_id = $1 AND intake_id = $2',
      [owner, intakeId],
    );
    await insertDrafts(transaction, owner, intake, found);
    await transaction.query(
      `UPDATE workbench_product_intakes SET status = 'review', updated_at = $3
       WHERE id = $1 AND owner_user_id = $2`,
      [intakeId, owner, now()],
    );
  });
  return readStaged(database, owner, intakeId);
}

/** Makes a product of it, once: whoever confirms the same again gets the same one. */
async function confirmDraft(
  database: Database,
  owner: string,
  id: string,
  reviewed: ProductInput,
): Promise<string> {
  return database.transaction(async (transaction) => {
    const draft = await lockDraft(transaction, owner, id);
    const input: ProductInput = { ...reviewed, status: 'draft' };
    if (draft.productId) {
      if (isDeepStrictEqual(input, draft.data)) return draft.productId;
      throw new DomainError(
        'DRAFT_ALREADY_CONFIRMED',
        409,
        '此条已在另一处确认入库，本次填写尚未保存；请在产品库中修改该产品',
      );
    }
    if (draft.status !== 'pending') throw new DomainError('DRAFT_NOT_PENDING', 409, '该草稿已取消');
    const product = await createProduct(transaction, owner, input);
    await transaction.query(
      `UPDATE workbench_product_drafts
       SET status = 'confirmed', confirmed_product_id = $3, data_json = $4, updated_at = $5
       WHERE id = $1 AND owner_user_id = $2`,
      [id, owner, product.id, JSON.stringify(input), now()],
    );
    return product.id;
  });
}

async function discardDraft(database: Database, owner: string, id: string): Promise<void> {
  await database.transaction(async (transaction) => {
    const draft = await lockDraft(transaction, owner, id);
    if (draft.status === 'confirmed') {
      throw new DomainError('DRAFT_ALREADY_CONFIRMED', 409, '已确认的产品请在产品库中管理');
    }
    await transaction.query(
      `UPDATE workbench_product_drafts SET status = 'discarded', updated_at = $3
       WHERE id = $1 AND owner_user_id = $2`,
      [id, owner, now()],
    );
  });
}

async function insertDrafts(
  transaction: DatabaseTransaction,
  owner: string,
  intake: Pick<ProductIntake, 'id' | 'sourceType' | 'sourceName' | 'warning'>,
  found: FoundProduct[],
): Promise<void> {
  if (!found.every((product) => fitsTextColumn(product))) {
    throw new DomainError('DRAFT_TOO_LARGE', 422, '单条产品资料过长，请拆分文档后再导入');
  }
  // They all get one time, and are listed by it and their ids: in the order of the source, then.
  const ids = found.map(() => randomUUID()).sort();
  const createdAt = now();
  for (const [index, product] of found.entries()) {
    await insertRow(transaction, 'workbench_product_drafts', {
      id: ids[index],
      owner_user_id: owner,
      intake_id: intake.id,
      source_type: intake.sourceType,
      source_name: intake.sourceName,
      status: 'pending',
      data_json: draftText(product),
      warning: intake.warning,
      created_at: createdAt,
      updated_at: createdAt,
    });
  }
}

const draftText = (product: FoundProduct) => JSON.stringify({ ...product, status: 'draft' });

async function readStaged(database: Database, owner: string, intakeId: string): Promise<StagedProducts> {
  return {
    intake: await getIntake(database, owner, intakeId),
    drafts: await listDrafts(database, owner, intakeId),
  };
}

async function lockDraft(transaction: DatabaseTransaction, owner: string, id: string): Promise<ProductDraft> {
  requireOwner(owner);
  const { rows } = await transaction.query<DraftRow>(
    'SELECT * FROM workbench_product_drafts WHERE id = $1 AND owner_user_id = $2 FOR UPDATE',
    [id, owner],
  );
  if (!rows[0]) throw new DomainError('DRAFT_NOT_FOUND', 404, '草稿不存在或无权访问');
  return draftOf(rows[0]);
}

function intakeOf(row: IntakeRow): ProductIntake {
  return {
    id: row.id,
    sourceType: row.source_type,
    sourceName: row.source_name,
    status: row.status,
    ...JSON.parse(row.data_json),
    error: row.error,
    warning: row.warning,
    createdAt: row.created_at,
  };
}

function draftOf(row: DraftRow): ProductDraft {
  const data: FoundProduct = { ...emptyProduct, ...JSON.parse(row.data_json) };
  return {
    id: row.id,
    intakeId: row.intake_id,
    sourceType: row.source_type,
    sourceName: row.source_name,
    status: row.status,
    data,
    issues: issuesOf(data),
    warning: row.warning,
    productId: row.confirmed_product_id,
    createdAt: row.created_at,
  };
}

const chineseWords = { error: z.locales.zhCN().localeError };

function issuesOf(data: FoundProduct): string[] {
  const { error } = productInputSchema.safeParse(data, chineseWords);
  return (error?.issues ?? []).map(({ path, message }) => `${path.join('.')}：${message}`);
}
