/** Shown wherever a model is needed and the owner has set up none. */
export const AI_MODEL_REQUIRED = '还没有配置模型，翻译与 AI 功能不可用';

export interface ModelPreset {
  id: string;
  name: string;
  baseUrl: string;
  model: string;
  /** The service's page for API keys. */
  register: string;
  quota: string;
  recommended: boolean;
}

/** Services that cost nothing to start with. */
export const modelPresets: readonly ModelPreset[] = [
  {
    id: 'zhipu',
    name: '智谱 GLM-4-Flash',
    baseUrl: 'https://open.bigmodel.cn/api/paas/v4',
    model: 'glm-4-flash-250414',
    register: 'https://open.bigmodel.cn/usercenter/apikeys',
    quota: '永久免费不限量',
    recommended: true,
  },
  {
    id: 'doubao',
    name: '火山豆包 lite',
    baseUrl: 'https://ark.cn-beijing.volces.com/api/v3',
    model: 'doubao-seed-2-0-lite-260428',
    register: 'https://console.volcengine.com/ark/region:ark+cn-beijing/apiKey',
    quota: '每天 200 万 token',
    recommended: false,
  },
  {
    id: 'siliconflow',
    name: '硅基流动 Qwen2.5-7B',
    baseUrl: 'https://api.siliconflow.cn/v1',
    model: 'Qwen/Qwen2.5-7B-Instruct',
    register: 'https://cloud.siliconflow.cn/account/ak',
    quota: '9B 以下模型永久免费',
    recommended: false,
  },
  {
    id: 'qianfan',
    name: '百度千帆 ERNIE-Speed',
    baseUrl: 'https://qianfan.baidubce.com/v2',
    model: 'ernie-speed-8k',
    register: 'https://console.bce.baidu.com/iam/#/iam/apikey/list',
    quota: '永久免费，QPS 50',
    recommended: false,
  },
];

export const paidModelPresets: readonly ModelPreset[] = [
  {
    id: 'deepseek',
    name: 'DeepSeek',
    baseUrl: 'https://api.deepseek.com/v1',
    model: 'deepseek-flash',
    register: 'https://platform.deepseek.com/api_keys',
    quota: '需充值 · 约 ¥1/百万 token',
    recommended: false,
  },
];

export const configurableModelPresets: readonly ModelPreset[] = [...modelPresets, ...paidModelPresets];
