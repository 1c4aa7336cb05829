import type {
  HistoryImportBatch,
  HistoryPhase,
  HistoryPhoneRequest,
} from '../../shared/history/history-records.ts';

export const phaseLabels: Record<HistoryPhase, string> = {
  requesting: '请求中',
  waiting: '等待设备',
  receiving: '接收中',
  processing: '处理中',
  partial: '部分完成 / 历史有缺口',
  completed: '本轮完成',
  failed: '失败',
  cancelled: '已取消',
};

export const requestLabels: Record<HistoryPhoneRequest['status'], string> = {
  submitting: '请求中',
  waiting: '等待设备',
  accepted: '设备已接受',
  received: '记录已收到',
  'no-response': '等待超时',
  failed: '请求失败',
  cancelled: '已取消',
};

export const batchLabels: Record<HistoryImportBatch['status'], string> = {
  processing: '处理中',
  partial: '部分完成',
  completed: '已完成',
  cancelled: '已取消',
  failed: '失败',
};
