import type { MemberProfileConfig } from '../../common/api/library';

/** The extra profile fields of the scenario that every team of this server has. */
export const memberProfileConfig = {
  enabled: true,
  title: '茶艺师档案',
  description: '门店茶艺师的介绍，生成海报时可以作为辅助资料。',
  generationCardTitle: '茶艺师档案',
  generationCardDescription: '点击选择要出现在画面里的茶艺师',
  addButtonLabel: '添加茶艺师',
  fields: [
    { key: 'photo', label: '形象照', fieldType: 'image', listRole: 'avatar' },
    { key: 'name', label: '姓名', required: true, listRole: 'primary' },
    { key: 'store', label: '所在门店', listRole: 'secondary' },
    { key: 'years', label: '从业年限', fieldType: 'number' },
    { key: 'skills', label: '擅长', multiline: true, placeholder: '例如：龙井冲泡、宋式点茶' },
  ],
} satisfies MemberProfileConfig;
